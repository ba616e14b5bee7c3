// The way of a line from its characters to the encoder's stamp.
#include "encode/text/osd_refresh.h"

#include <algorithm>
#include <span>

#include "encode/text/osd_colour.h"
#include "encode/text/osd_hal.h"
#include "encode/text/osd_layout.h"
#include "encode/text/osd_time.h"
#include "encode/venc_drv.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "vproc/frameout_drv.h"
#include "vproc/shared_channel.h"

LOG_SOURCE("DSP_VDEC", "osd_drv");

namespace {

constexpr u32 refreshMs = 300;

// --- Regions -----------------------------------------------------------------------------------

/** Makes the line's region if there is none, and puts it to its place. */
i32 OSD_drvRgnCreate(u32 osdChan, u32 index, const OSD_LINE_INFO &line)
{
    if (OSD_halCheckRgnState(osdChan, index, OSD_RGN_TEXT) != 0) {
        u32 path, port;
        if (OSD_drvEncParamRegister(osdChan, &path, &port) != 0) {
            LOG_ERROR("OSD_drvEncParamRegister chan %d!!!", osdChan);
            return -1;
        }
        if (OSD_halRgnCreate(osdChan, port, index, OSD_RGN_TEXT) != 0) {
            LOG_ERROR("OSD_halRgnCreate chan %d!!!", osdChan);
            return -1;
        }
    }
    if (OSD_halLocateAdjust(osdChan, index, OSD_RGN_TEXT, line.x, line.y, line.width, line.height,
                            line.bitmap) != 0) {
        LOG_ERROR("OSD_halLocateAdjust chan%d!!!", osdChan);
        return -1;
    }
    return 0;
}

i32 OSD_drvUpdateBmpToRgn(u32 osdChan, u32 index, const OSD_LINE_INFO &line)
{
    i32 result = OSD_halUpdateBmpToRgn(osdChan, index, line.bitmap, line.width, line.height);
    if (result != 0)
        LOG_ERROR("!!!");
    return result;
}

i32 OSD_drvAttachBmp(u32 osdChan, u32 index, const OSD_LINE_INFO &line)
{
    if (OSD_drvRgnCreate(osdChan, index, line) != 0) {
        LOG_ERROR("OSD_drvRgnCreate err!!!");
        return -1;
    }
    if (OSD_drvUpdateBmpToRgn(osdChan, index, line) != 0) {
        LOG_ERROR("OSD_drvUpdateBmpToRgn err!!!");
        return -1;
    }
    return 0;
}

// --- Channels ----------------------------------------------------------------------------------

/** A frame's luma, mapped while the colours are chosen. An empty frame has none. */
class ReferencePicture {
public:
    explicit ReferencePicture(const SAL_FRAME_BUF &frame)
        : frame_(frame), isOwnMapping_(frame.phyAddr[0] && !frame.virAddr[0])
    {
        if (isOwnMapping_ && OSD_halGetRefImg(&frame_) != 0)
            LOG_ERROR("OSD_halGetRefImg err !!!");
    }
    ~ReferencePicture()
    {
        if (isOwnMapping_ && frame_.virAddr[0] && OSD_halReleaseRefImg(&frame_) != 0)
            LOG_ERROR("release osd ref image failed !!!");
    }
    ReferencePicture(const ReferencePicture &) = delete;
    ReferencePicture &operator=(const ReferencePicture &) = delete;

    const SAL_FRAME_BUF *get() const { return &frame_; }

private:
    SAL_FRAME_BUF frame_;
    bool isOwnMapping_;
};

bool isStarted(u32 osdChan)
{
    return osdCtrl.startedMask & 1 << osdChan;
}

bool overlap(const OSD_LINE_INFO &a, const OSD_LINE_INFO &b)
{
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height &&
           b.y < a.y + a.height;
}

/** Whether a snapshot has room for a line beside those that are drawn already. */
bool hasRoom(const OSD_LINE_INFO *lines, u32 index, u32 drawnMask)
{
    for (u32 i = 0; i < index; i++)
        if (drawnMask & 1 << i && overlap(lines[i], lines[index])) {
            LOG_WARN("idx :%d overlap !!!, last y:%d  h:%d,cur y:%d  ", index, lines[i].y,
                     lines[i].height, lines[index].y);
            return false;
        }
    return true;
}

/** Gives the encoder a line's picture, unless it has the same already. */
void stamp(u32 osdChan, u32 index, OSD_LINE_INFO &line)
{
    std::span characters(line.chars, line.shownCount);
    if (dsp::isRegionShown(osdChan, index) &&
        std::ranges::none_of(characters, &OSD_CHAR_INFO::isChanged))
        return;
    DrawCharToBmp(line.shownCount, line.chars, line.width, line.drawFunc, line.bitmap);
    if (OSD_drvAttachBmp(osdChan, index, line) == 0)
        for (OSD_CHAR_INFO &character : characters)
            character.isChanged = false;
}

/** A line without room in this picture must not show what it had for another one. */
void refreshChannel(u32 osdChan, const SAL_FRAME_BUF *frame)
{
    bool isSnapshot = osdChan >= OSD_FIRST_SNAPSHOT;
    OSD_LINE_INFO *lines = osdCtrl.channels[osdChan].lines;
    u32 drawnMask = 0;
    RefreshCharFont(osdChan);
    for (u32 i = 0; i < OSD_LINE_MAX; i++) {
        if (lines[i].charCount == 0) {
            dsp::removeRegion(osdChan, i); // the host's last text may have had this line
            continue;
        }
        if (RefreshCharColor(osdChan, frame, &lines[i]) != 0)
            continue;
        if (lines[i].shownCount == 0 || (isSnapshot && !hasRoom(lines, i, drawnMask))) {
            OSD_halRgnStop(osdChan, i);
            continue;
        }
        stamp(osdChan, i, lines[i]);
        drawnMask |= 1 << i;
    }
}

// Bit n of `streams` is stream n.

void refreshStreams(u32 streams, const SAL_FRAME_BUF &frame)
{
    ReferencePicture picture(frame);
    for (u32 chan = 0; chan < OSD_FIRST_SNAPSHOT; chan++)
        if (streams & osdCtrl.startedMask & 1 << chan) // the host may have stopped it meanwhile
            refreshChannel(chan, picture.get());
}

// Without a picture of the camera the clock goes on all the same: the host's may be shown.

/** With the camera's newest picture, which can be had at once. */
void refreshWithLatest(u32 streams)
{
    std::lock_guard guard(osdCtrl.lock);
    LATEST_FRAME_REF ref;
    if (i32 result = FrameOut_drvGetFrame(0, &ref)) {
        LOG_DEBUG("get osd ref frame error %d", result);
        refreshStreams(streams, {});
        return;
    }
    refreshStreams(streams, *ref.frame);
    if (i32 result = FrameOut_drvPutFrame(0, &ref))
        LOG_ERROR("put osd ref frame error %d", result);
}

/** With the next picture of the camera's shared channel. */
void refreshWithNext(u32 streams)
{
    const dsp::SharedPicture next(0); // it waits, and commands need the lock
    std::lock_guard guard(osdCtrl.lock);
    refreshStreams(streams, next.isThere() ? next.frame() : SAL_FRAME_BUF{});
}

void refresh(u32 streams)
{
    if (dsp::usesLatestFrames())
        refreshWithLatest(streams);
    else
        refreshWithNext(streams);
}

/** The streams that run with text. */
u32 findShown()
{
    u32 streams = 0;
    for (u32 chan = 0; chan < OSD_FIRST_SNAPSHOT; chan++)
        if (const VENC_CHN *stream = isStarted(chan) ? dsp::findVencChannel(0, chan) : nullptr)
            streams |= stream->isReceiving() << chan;
    return streams;
}

} // namespace

void dsp::refreshFirstText(const VENC_CHN &chn)
{
    if (chn.DevChan == 0 && isStarted(chn.SubChan))
        refresh(1 << chn.SubChan);
}

i32 OSD_drvEncParamRegister(u32 osdChan, u32 *path, u32 *port)
{
    if (osdChan >= OSD_CHN_MAX) {
        LOG_ERROR("chan %d is out of range ", osdChan);
        return -1;
    }
    if (osdChan >= OSD_FIRST_SNAPSHOT) {
        if (Jpeg_drvGetVencInport(osdChan - OSD_FIRST_SNAPSHOT, port) != 0) {
            LOG_ERROR("JpegHal_drvGetChan error !!!");
            return -1;
        }
        *path = 0; // its pictures come from the device itself
        return 0;
    }
    u32 slot;
    if (Venc_drvGetVencInport(0, osdChan, &slot, port) != 0) {
        LOG_ERROR("Get Venc  Inport error !!!");
        return -1;
    }
    if (Venc_drvGetVprocPath(0, osdChan, path) != 0) {
        LOG_ERROR("Get Vproc  error !!!");
        return -1;
    }
    return 0;
}

void *TskVideoOsdRefresh(void *)
{
    ENTER_THREAD("TskVideoOsdRefresh");
    while (osdCtrl.thread.turn(osdCtrl.startedMask ? refreshMs : SAL_WAIT_FOREVER))
        if (u32 streams = findShown())
            refresh(streams);
    return nullptr;
}

i32 JpegOsdRefresh(u32 dev, const SAL_FRAME_BUF *frame)
{
    u32 chan = OSD_FIRST_SNAPSHOT + dev;
    if (chan >= OSD_CHN_MAX || !isStarted(chan))
        return -1;
    SAL_FRAME_BUF picture = *frame;
    if (!frame->virAddr[0] && HAL_frameBuffToSalBuff(frame, &picture) != 0) {
        LOG_ERROR("HAL_frameBuffToSalBuff  fail ");
        return -1;
    }
    std::lock_guard guard(osdCtrl.lock);
    if (!isStarted(chan)) // stopped meanwhile
        return -1;
    refreshChannel(chan, ReferencePicture(picture).get());
    return 0;
}

void dsp::hideSnapshotText(u32 dev)
{
    u32 chan = OSD_FIRST_SNAPSHOT + dev;
    if (chan >= OSD_CHN_MAX || !isStarted(chan)) // the stop has taken it off
        return;
    std::lock_guard guard(osdCtrl.lock);
    for (u32 line = 0; line < OSD_LINE_MAX; line++)
        OSD_halRgnStop(chan, line);
}
