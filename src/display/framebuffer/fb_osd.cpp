// The debug overlay: while the host lets it run, the state of all modules stands on framebuffer 0.
#include <algorithm>
#include <mutex>
#include <optional>

#include "display/disp_dev.h"
#include "display/fb_drv.h"
#include "display/framebuffer/fb_osd_lines.h"
#include "display/framebuffer/fb_osd_status.h"
#include "dsp/osd.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "platform/thread.h"
#include "system/init_para.h"

// Draws queued text lines and a picture into the host's user interface buffer and brings them onto
// the display, once per turn of a refresh thread. Starting clears the framebuffer, builds the
// regions with their queues and then starts the refresh thread and an information thread on the
// same control record. An entry travels from a region's full queue through the refresh into the
// record, and its slot goes back to the empty queue. Start, stop and settings exclude each other
// by hostLock; drawing holds dsp::fbLock, so the buffer cannot be unmapped meanwhile. Where both
// are needed, hostLock is taken first.
LOG_SOURCE("DSP_VDEC", "osd_drv");

FBOSD_CHN_INFO gstOsdChnInfo;

namespace {

constexpr u32 refreshMs = 400;
// The top byte is alpha: 0xF0 here against 0xFF for white, so this black is not fully opaque.
constexpr u32 black = 0xF0000000;
constexpr u32 white = 0xFFFFFFFF;

std::mutex hostLock; // of start, stop and settings

/** The host's buffer, under dsp::fbLock; nothing while the host has not mapped it. */
std::optional<FBOSD_CANVAS> openCanvas()
{
    // Both halves are needed because the refresh copies from the host's buffer to the display's,
    // and 4 bytes a pixel because the canvas is addressed as u32.
    const FB_COMMON &fb = *Fb_drvGetFbCommon();
    if (fb.AppMMAP != 1 || fb.DevMMAP != 1 || fb.bytePerPixel != sizeof(u32))
        return {};
    return FBOSD_CANVAS{reinterpret_cast<u32 *>(fb.appVa), fb.appW, fb.appH};
}

/** Brings the canvas onto the display, turned as the panel hangs. */
void FreshRegionFb(const FBOSD_CANVAS &canvas)
{
    // The graphics engine reads memory, not the cache.
    HAL_memFlushCache(canvas.pixels, canvas.width * canvas.height * sizeof(u32));
    // Without a channel the picture is brought up unturned.
    const DISP_CHN *chan = Disp_drvGetDevChn(0, 0);
    const DISP_FB_FRESH_PRM request = {0, chan ? chan->rotate : 0};
    fb_halFreshFb(0, Fb_drvGetFbCommon(), &request);
}

// Applies one entry according to its kind. The special kinds also need the right number of values;
// whatever matches none of them is taken as a line of text.
void takeEntry(FBOSD_CHN_INFO &ctrl, FBOSD_REGION_CTRL &region, const FBOSD_DATA_ENTRY &entry,
               const FBOSD_CANVAS &canvas)
{
    const auto value = [&](u32 i) { return entry.data[i].number; };
    if (entry.dataNum == 0 || entry.dataNum > FBOSD_VALUE_MAX) {
        LOG_WARN("pstOsdRegionCtrl->dataNum is %d!!!", entry.dataNum);
    } else if (entry.kind == FBOSD_KIND_SPARE && entry.dataNum == 1) {
        // The value says how many spare regions to show: with 2, the first two are visible and the
        // rest hidden.
        for (u32 i = FBOSD_SPARE; i < FBOSD_REGION_MAX; i++)
            ctrl.regions[i]->isHidden = i - FBOSD_SPARE >= value(0);
    } else if (entry.kind == FBOSD_KIND_POSITION && entry.dataNum == 4) {
        // The value is a distance from the right edge: 300 on a canvas 1920 wide gives x = 1620.
        // Capping it at the width keeps the unsigned difference from wrapping; 2000 gives 0.
        region.x = canvas.width - std::min(value(0), canvas.width);
        region.y = value(1);
    } else if (entry.kind == FBOSD_KIND_PICTURE && entry.dataNum == 4) {
        // A picture of another pixel size is ignored without a message. Just the address is kept,
        // so the pixels must stay in place as long as the picture is drawn.
        if (value(3) == sizeof(u32))
            ctrl.picture = {reinterpret_cast<const u32 *>(value(0)), value(1), value(2)};
    } else {
        const u32 lineCount = region.lineCount;
        i32 line = GetOsdLineIndex(&region, &entry);
        if (line < 0 || SetInfoToChar(&region, line, &entry) != 0) {
            LOG_ERROR("setInfoToChar error");
            region.lineCount = lineCount; // no blank line for it
        }
    }
}

// Empties the queues without waiting, hidden regions included. A slot is returned only after its
// entry has been used, since from then on it may be filled again.
void takeEntries(FBOSD_CHN_INFO &ctrl, const FBOSD_CANVAS &canvas)
{
    for (FBOSD_REGION_CTRL *region : ctrl.regions)
        for (u32 slot; SAL_queGet(region->fullQue, &slot, SAL_NO_WAIT) == 0;) {
            takeEntry(ctrl, *region, *reinterpret_cast<const FBOSD_DATA_ENTRY *>(slot), canvas);
            SAL_quePut(region->emptyQue, slot, SAL_WAIT_FOREVER);
        }
}

/** Where regions have stood on a canvas of another width says nothing. */
void forgetPlaces(FBOSD_CHN_INFO &ctrl, u32 canvasWidth)
{
    if (ctrl.canvasWidth == canvasWidth)
        return;
    ctrl.canvasWidth = canvasWidth;
    for (u32 i = 0; i < FBOSD_SPARE; i++)
        ctrl.regions[i]->x = ctrl.regions[i]->y = 0;
}

// One turn, under the framebuffer lock from start to end. While nothing is mapped it returns early
// and the entries stay queued.
void refresh(FBOSD_CHN_INFO &ctrl)
{
    std::lock_guard guard(dsp::fbLock);
    const auto canvas = openCanvas();
    if (!canvas)
        return;
    // Goes before takeEntries; otherwise it would wipe a position that arrives in this same turn.
    forgetPlaces(ctrl, canvas->width);
    takeEntries(ctrl, *canvas);
    // Comes before the text, so that characters drawn later lie on top.
    DrawImgOnFb(&ctrl, *canvas);
    for (u32 i = 0; i < FBOSD_REGION_MAX; i++) {
        if (ctrl.regions[i]->isHidden)
            continue;
        SetOsdlinePos(&ctrl, i, *canvas);
        for (u32 line = 0; line < ctrl.regions[i]->shownCount; line++)
            DrawCharOnFb(&ctrl, i, line, *canvas);
    }
    FreshRegionFb(*canvas);
    // Follows the copy to the display: what is cleared from the host's buffer remains visible
    // until the next refresh.
    ClearRegionFb(&ctrl, *canvas);
}

void *FbOsdRefreshTread(void *arg)
{
    auto &ctrl = *static_cast<FBOSD_CHN_INFO *>(arg);
    ENTER_THREAD("FbOsdRefreshTread");
    while (ctrl.refreshThread.turn(refreshMs))
        refresh(ctrl);
    return nullptr;
}

// Returns null only when memory is short. If a queue fails the unfinished region is still
// returned, so that the caller can store it and stop can free it.
FBOSD_REGION_CTRL *createRegion()
{
    auto *region = dsp::allocRecord<FBOSD_REGION_CTRL>("osdRegion");
    if (!region) {
        LOG_ERROR("dataEntry SAL_memAlloc error.");
        return nullptr;
    }
    if (SAL_queCreate(&region->fullQue, FBOSD_ENTRY_MAX) != 0 ||
        SAL_queCreate(&region->emptyQue, FBOSD_ENTRY_MAX) != 0) {
        LOG_ERROR("osd que create failed");
        return region;
    }
    // At first the entries wait in the empty queue, which passes them on by address.
    for (FBOSD_DATA_ENTRY &entry : region->entries)
        SAL_quePut(region->emptyQue, reinterpret_cast<u32>(&entry), SAL_WAIT_FOREVER);
    return region;
}

void deleteRegion(FBOSD_REGION_CTRL *&region)
{
    if (!region)
        return;
    // The queues go first, as their pointers lie inside the region.
    for (SAL_QUE *queue : {region->fullQue, region->emptyQue})
        if (queue)
            SAL_queDelete(queue);
    SAL_allocMemFree(region);
    region = nullptr;
}

/** Ends the threads and forgets everything. */
void stop(FBOSD_CHN_INFO &ctrl)
{
    // Both threads work on ctrl, so they have to end before the regions are freed. This also
    // serves a start that failed halfway, where some regions may be missing.
    ctrl.infoThread.stop();
    ctrl.refreshThread.stop();
    ctrl.isStarted = 0;
    for (FBOSD_REGION_CTRL *&region : ctrl.regions)
        deleteRegion(region);
    ctrl.picture = {};
    ctrl.fonts = {};
}

i32 clearFramebuffer()
{
    std::lock_guard guard(dsp::fbLock);
    const FB_COMMON &fb = *Fb_drvGetFbCommon();
    if (fb.AppMMAP != 1) {
        LOG_ERROR("fbDev 0 App is not MMAP");
        return -1;
    }
    if (fb.DevMMAP != 1) {
        LOG_ERROR("fbDev 0Dev is not MMAP");
        return -1;
    }
    // Both memories are cleared, so neither the host's last drawing nor the picture on display
    // remains behind the overlay.
    fb_halFillColor32bit(0, fb.appVa, fb.appSize);
    fb_halFillColor32bit(0, fb.devVa, fb.devSize);
    return 0;
}

// Cleans nothing up on failure; FbOsd_tskCreat then calls stop.
i32 FbOsd_drvInit(FBOSD_CHN_INFO &ctrl)
{
    if (!SystemPrm_getDspInitPara()) {
        LOG_ERROR("!!!pDspInit is null ");
        return -1;
    }
    if (clearFramebuffer() != 0)
        return -1;
    for (FBOSD_REGION_CTRL *&region : ctrl.regions) {
        // Stored before it is checked, so that stop finds even an unfinished region.
        region = createRegion();
        if (!region || !region->fullQue || !region->emptyQue)
            return -1;
    }
    ctrl.fonts = dsp::hostFonts();
    ctrl.attribute = 0;
    ctrl.colour = black;
    if (FbOsdRegionInit(&ctrl) != 0) {
        LOG_ERROR("FbOsdRegionInit failed !");
        return -1;
    }
    ctrl.isStarted = 1;
    // The threads start last, when regions, fonts and colour are ready. If the refresh thread
    // fails, the other is not started.
    return ctrl.refreshThread.start(FbOsdRefreshTread, &ctrl) == 0 &&
                   ctrl.infoThread.start(FbOsdGetInfoThread, &ctrl) == 0
               ? 0
               : -1;
}

} // namespace

// Starting a running overlay succeeds and changes nothing.
i32 FbOsd_tskCreat()
{
    std::lock_guard guard(hostLock);
    if (gstOsdChnInfo.isStarted) {
        LOG_WARN("==============zor_demo FbOsd Disp already start===============");
        return 0;
    }
    if (FbOsd_drvInit(gstOsdChnInfo) != 0) {
        LOG_ERROR("FbOsd_drvInit is err");
        stop(gstOsdChnInfo);
        return -1;
    }
    LOG_WARN("==============zor_demo FbOsd Disp start===============");
    return 0;
}

// Settings made while the overlay is stopped are dropped, yet 0 is returned, even for a null attr.
// They do not outlast a restart, as starting sets colour and attribute anew.
i32 FbOsd_tskSetAttribute(const FBOSD_ATTR *attr)
{
    std::lock_guard guard(hostLock);
    if (!gstOsdChnInfo.isStarted) {
        LOG_WARN("==============zor_demo FbOsd Disp not start===============");
        return 0;
    }
    if (!attr) {
        LOG_ERROR("attr is NULL");
        return -1;
    }
    // Only 1 selects white; other values give black.
    gstOsdChnInfo.colour = attr->colour == 1 ? white : black;
    gstOsdChnInfo.attribute = attr->attribute;
    LOG_WARN("==============zor_demo FbOsd Disp set success===============");
    return 0;
}

i32 FbOsd_tskDelete()
{
    std::lock_guard guard(hostLock);
    if (!gstOsdChnInfo.isStarted) {
        LOG_WARN("==============zor_demo FbOsd Disp not start yet===============");
        return 0;
    }
    // Waits for the threads while holding hostLock. The refresh thread can finish its turn because
    // it takes dsp::fbLock alone.
    stop(gstOsdChnInfo);
    LOG_WARN("==============zor_demo FbOsd Disp stop===============");
    return 0;
}
