// What the host wants to read in streams and snapshots.
#include "encode/osd_drv.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "encode/osd_tsk.h"
#include "encode/text/osd_hal.h"
#include "encode/text/osd_layout.h"
#include "encode/text/osd_refresh.h"
#include "encode/text/osd_time.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "vproc/shared_channel.h"

// Takes the host's text for streams and snapshots, turns it into lines of placed glyphs, and
// switches channels on and off for the refresh thread. After InitOsd, Osd_drvCheckChan turns a
// mode and a channel into a channel of text and creates the shared memory on first use;
// Osd_drvParamSet then fills the lines, and Osd_drvStart refuses a channel that has none. They
// share osdCtrl and hold its lock while they change channels or fonts. Fonts may be replaced once
// InitOsd has run, even before the memory exists.
LOG_SOURCE("DSP_VDEC", "osd_drv");

OSD_CTRL osdCtrl;

namespace {

constexpr u32 spaceWidth = 8;
constexpr u32 defaultColour = 0xF000; // black
constexpr u32 streamMask = (1 << OSD_FIRST_SNAPSHOT) - 1;

// --- Creation ----------------------------------------------------------------------------------

bool isAvailable()
{
    if (!osdCtrl.isInited)
        LOG_ERROR("not available");
    return osdCtrl.isInited;
}

/** The caller holds the lock. */
i32 OSD_drvCreat()
{
    if (OSD_halCreat(OSD_CHN_MAX) != 0) {
        LOG_ERROR(" ");
        return -1;
    }
    LOG_WARN("TskVideoOsdRefresh ");
    if (osdCtrl.thread.start(TskVideoOsdRefresh, nullptr) != 0) // it rests until a channel starts
        return -1;
    auto *channels =
        static_cast<OSD_CHN_INFO *>(SAL_memAlloc(OSD_CHN_MAX * sizeof(OSD_CHN_INFO), "osd"));
    if (!channels)
        return -1;
    auto *bitmaps =
        static_cast<u8 *>(SAL_memAlloc(OSD_CHN_MAX * OSD_LINE_MAX * OSD_BITMAP_SIZE, "osd"));
    if (!bitmaps) {
        SAL_allocMemFree(channels);
        return -1;
    }
    for (OSD_CHN_INFO &channel : std::span(channels, OSD_CHN_MAX))
        for (OSD_LINE_INFO &line : channel.lines) {
            line.bitmap = reinterpret_cast<u16 *>(bitmaps);
            bitmaps += OSD_BITMAP_SIZE;
        }
    // Osd_drvUpdateFontLib may have run before the first channel was checked; its fonts then take
    // precedence over those of the initial parameters.
    if (osdCtrl.fonts.gbk)
        LOG_INFO("Upadte using FONT_LIB_INFO_ST_V2 ASC and GBK fontlib!!! ");
    else
        osdCtrl.fonts = dsp::hostFonts();
    // Set last, when every line has its bitmap; while it is null, Osd_drvCheckChan calls for
    // creation.
    osdCtrl.channels = channels;
    LOG_WARN("OSD mem create!!");
    return 0;
}

// --- Parameters --------------------------------------------------------------------------------

u32 fontSizeOf(const OSD_LINE_PARAM &param)
{
    auto [a, b] = param.size;
    // Sizes 0,0 and 0,1 give the smallest font and 2,2 the largest; every other pair gives the
    // middle one.
    if (a == 0 && b <= 1)
        return 0;
    return a == 2 && b == 2 ? 2 : 1;
}

/** Sets characters behind each other on the host's grid. */
class LineWriter {
public:
    LineWriter(OSD_LINE_INFO &line, u32 osdChan, u32 x) : line_(line), osdChan_(osdChan), x_(x) {}

    /** False for a code that cannot be shown. */
    bool add(u32 code)
    {
        u32 type = GET_CHAR_TYPE(code);
        if (type == OSD_CHAR_TAG)
            return addTag(osdTagParam[code - OSD_TAG_YEAR]);
        // A space only moves the position on and takes no entry, so a full line still accepts it.
        if (code == ' ') {
            x_ += spaceWidth;
            return true;
        }
        const u8 *glyph = dsp::findGlyph(osdCtrl.fonts, code);
        if (!glyph || line_.charCount == OSD_CHAR_MAX)
            return false;
        if (type == OSD_CHAR_CHINESE)
            LOG_INFO(osdCtrl.fonts.gbk ? "OSD_CHAR_W_HZ use GBK font !!!"
                                       : "OSD_CHAR_W_HZ use HZK font !!!");
        place(code, glyph, dsp::glyphWidth(type));
        return true;
    }

private:
    /** A field shows only once in a channel, since the clock fills one place. */
    bool addTag(OSD_TAG_PARAM &tag)
    {
        // A repeated field leaves a gap of its full width, so what follows keeps its place.
        if (tag.chanMask & 1 << osdChan_) {
            x_ += tag.charWidth * tag.charCount;
            return true;
        }
        // A field goes in whole or not at all, since tag.chars records only where its first entry
        // is.
        if (line_.charCount + tag.charCount > OSD_CHAR_MAX)
            return false;
        tag.chars[osdChan_] = &line_.chars[line_.charCount];
        tag.chanMask |= 1 << osdChan_;
        for (u32 i = 0; i < tag.charCount; i++)
            place(0, nullptr, tag.charWidth);
        return true;
    }

    /** The colour of the last text stays until the scene behind the character is seen. */
    void place(u32 code, const u8 *glyph, u32 width)
    {
        OSD_CHAR_INFO &character = line_.chars[line_.charCount++];
        // Read before the entry is cleared; 0 means that the entry has had no colour yet.
        u32 colour = character.colour ? character.colour : defaultColour;
        character = {};
        character.code = code;
        character.gridX = x_;
        character.glyph = glyph;
        character.unitWidth = width;
        character.colour = colour;
        x_ += width;
    }

    OSD_LINE_INFO &line_;
    u32 osdChan_;
    u32 x_;
};

} // namespace

i32 InitOsd()
{
    osdCtrl.isInited = 1;
    return 0;
}

i32 Osd_drvCheckChan(u32 chan, u32 mode, u32 *osdChan)
{
    struct Mode {
        u32 firstChan;
        u32 count;
        const char *outside;
    };
    constexpr Mode modes[] = {
        {0, 3, "chan %d err,h264 max cnt %d."},
        {3, 2, "chan %d err,jpeg max cnt %d."},
        {5, 1, "chan %d err,fr_jpeg max cnt %d."},
    };
    if (!isAvailable())
        return -1;
    {
        // Checking and creating under one lock keeps two callers from both creating.
        std::lock_guard guard(osdCtrl.lock);
        if (!osdCtrl.channels && OSD_drvCreat() != 0) {
            LOG_ERROR("OSD_drvCreat error");
            return -1;
        }
    }
    if (mode < OSD_MODE_STREAM || mode > OSD_MODE_FR_JPEG) {
        LOG_ERROR("mode %d err,max cnt %d.", mode, u32(std::size(modes)));
        return -1;
    }
    // Modes count from OSD_MODE_STREAM. The second one with channel 1 gives 3 + 1 = 4, while
    // channel 2 is refused.
    const Mode &row = modes[mode - OSD_MODE_STREAM];
    if (chan >= row.count) {
        LOG_ERROR(row.outside, chan, row.count);
        return -1;
    }
    *osdChan = row.firstChan + chan;
    return 0;
}

i32 Osd_drvParamSet(u32 osdChan, u32, const OSD_CHN_PARAM *param)
{
    // All lines are checked before anything changes, so a call refused here leaves the text that
    // was there.
    for (const OSD_LINE_PARAM &line : param->lines)
        if (line.charCount > OSD_CHAR_MAX) {
            LOG_ERROR("chan:%d,line:%d has %d characters", osdChan, u32(&line - param->lines),
                      line.charCount);
            return -1;
        }

    std::lock_guard guard(osdCtrl.lock);
    OSD_CHN_INFO &channel = osdCtrl.channels[osdChan];
    // The fields point into lines that are about to be rewritten; with the bit cleared, LineWriter
    // registers them anew where they now stand.
    for (OSD_TAG_PARAM &tag : osdTagParam)
        tag.chanMask &= ~(1 << osdChan);

    // Follows the last code of the call, so a code refused earlier is logged and skipped without
    // failing it.
    bool isLastShown = true;
    for (u32 i = 0; i < OSD_LINE_MAX; i++) {
        const OSD_LINE_PARAM &wanted = param->lines[i];
        OSD_LINE_INFO &line = channel.lines[i];
        // Only the count goes back to 0; the old entries stay so that LineWriter can take over
        // their colours.
        line.charCount = 0;
        line.gridY = wanted.y;
        line.fontSize = fontSizeOf(wanted);
        line.pictureWidth = line.pictureHeight = 0; // to be laid out
        LineWriter writer(line, osdChan, wanted.x);
        for (u32 code : std::span(wanted.chars, wanted.charCount)) {
            isLastShown = writer.add(code);
            if (!isLastShown)
                LOG_ERROR("invalid in init osd char chan:%d,line:%d,char:%d", osdChan, i, code);
        }
    }
    channel.isReady = 1;
    return isLastShown ? 0 : -1;
}

i32 Osd_drvStart(u32 osdChan)
{
    std::lock_guard guard(osdCtrl.lock);
    if (!osdCtrl.channels[osdChan].isReady) {
        LOG_ERROR("chan:%d not ready", osdChan);
        return -1;
    }
    if (!dsp::hasGlyphs(osdCtrl.fonts)) {
        LOG_ERROR("chan:%d has no font", osdChan);
        return -1;
    }
    // A snapshot needs no shared channel, nor does a stream when the latest frames are in use.
    bool needsChannel = osdChan < OSD_FIRST_SNAPSHOT && !dsp::usesLatestFrames();
    if (needsChannel && dsp::openSharedChannel(0, SYSTEM_MOD_ID_OSD) != 0)
        return -1;
    osdCtrl.startedMask |= 1 << osdChan;
    osdCtrl.thread.wake();
    return 0;
}

i32 Osd_drvStop(u32 osdChan)
{
    std::lock_guard guard(osdCtrl.lock);
    if (osdCtrl.startedMask == 0) {
        LOG_ERROR("need created first.");
        return -1;
    }
    osdCtrl.startedMask &= ~(1 << osdChan);
    // Stopping keeps the regions and their buffers, so a later start can use them again.
    for (u32 line = 0; line < OSD_LINE_MAX; line++)
        OSD_halRgnStop(osdChan, line);
    // The shared channel serves the streams together and is left when none of them is started any
    // more; started snapshots do not hold it.
    if (!(osdCtrl.startedMask & streamMask))
        dsp::leaveSharedChannel(0, SYSTEM_MOD_ID_OSD);
    return 0;
}

i32 Osd_drvUpdateFontLib(const FONT_LIB_INFO_ST_V2 *info)
{
    if (!isAvailable())
        return -1;
    if (!info->pfontAscLib || !info->pfontGbkLib) {
        LOG_ERROR("FONT_LIB_INFO_ST_V2 input err! pfontAscLib = 0x%p, pfontGbkLib = 0x%p !!!",
                  info->pfontAscLib, info->pfontGbkLib);
        return -1;
    }
    if (!info->AscLen || !info->GbkLen) {
        LOG_ERROR("FONT_LIB_INFO_ST_V2 input err! AscLen = %d, GbkLen = %d !!!", info->AscLen,
                  info->GbkLen);
        return -1;
    }
    // Both buffers are allocated and filled before the lock is taken. A failure leaves the present
    // fonts in use, and the lock is held only for the exchange.
    auto *gbk = static_cast<u8 *>(SAL_memAlloc(info->GbkLen, "OSD_GBK"));
    if (!gbk) {
        LOG_ERROR("OSD_GBK buffer SAL_memAlloc err!");
        return -1;
    }
    auto *ascii = static_cast<u8 *>(SAL_memAlloc(info->AscLen, "OSD_ASC"));
    if (!ascii) {
        SAL_allocMemFree(gbk);
        LOG_ERROR("OSD_ASC buffer SAL_memAlloc err!");
        return -1;
    }
    std::copy_n(info->pfontGbkLib, info->GbkLen, gbk);
    std::copy_n(info->pfontAscLib, info->AscLen, ascii);

    // Characters still point into the fonts before, which therefore stay.
    std::lock_guard guard(osdCtrl.lock);
    osdCtrl.fonts = {ascii, info->AscLen, nullptr, 0, gbk, info->GbkLen};
    LOG_INFO("OSD fontlib use ASC and GBK !!!");
    return 0;
}
