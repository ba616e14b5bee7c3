// The rings of the newest pictures, and the thread that fills each.
#include "vproc/frameout_drv.h"

#include <algorithm>
#include <cstdio>

#include "capture/capt_geometry.h"
#include "platform/align.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"
#include "system/init_para.h"
#include "vproc/frame_rate.h"

// Keeps a ring of slots for each channel, filled by a thread that gives the oldest picture back
// and takes a new one into the slot at uiWIdx. Consumers get pointers to the newest slot and
// remove nothing, so putting a picture back only checks and logs. At start-up a channel gets its
// handle, size and rotation before its thread runs, and consumers are refused until chanCount is
// set at the end. The thread also passes on the host's crop window and reports its frame rate.
LOG_SOURCE("DSP_FRAME_OUT", "frameout_drv");

FRAME_OUT_DRV_INFO gstFrameOutDrvInfo;

namespace {

constexpr u32 heldPictures = 3;
constexpr u32 startPause = 3000; // milliseconds until the cameras run
constexpr u32 takenPause = 10;
constexpr u32 failedPause = 20;

constexpr u32 longSide = 1920;
constexpr u32 shortSide = 1080;
constexpr u32 smallestCrop = 256;

i32 FrameOut_drvGetDupOutChn(FRAME_OUT_CHAN_INFO &chan)
{
    CPLD_HW_INFO hardware;
    if (Cpld_getType(&hardware) != 0) {
        LOG_ERROR("Cpld_getType fail!!!");
        return -1;
    }
    DUP_ASK_PRM ask = {SYSTEM_MOD_ID_FRAME_OUT, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
    // A handle from an earlier start that failed later is kept, and just the settings below are
    // made again.
    if (!chan.dupHandle && DUP_askCreateChan(chan.chan, &chan.dupHandle, &ask) != 0) {
        LOG_ERROR("Frame Out Create Chn Failed !!!");
        return -1;
    }
    const u32 rotation = dsp::bindsCapture() ? 0 : hardware.sensors[0].rotation;
    // Only odd quarter turns swap the sides, so 1 and 3 stay and ask for 1080x1920, while 2
    // becomes 0 and asks for no turn.
    chan.rotation = rotation & 1 ? rotation : 0;
    DUP_OUT_RES size = {longSide, shortSide};
    if (chan.rotation)
        size = {shortSide, longSide};
    DUP_CMD_PRM setSize = {DUP_CMD_SET_OUTCHN_RES, &size};
    DUP_CMD_PRM setRotation = {DUP_CMD_SET_OUTCHN_ROTATE, &chan.rotation};
    if (DUP_askChanSetParam(chan.dupHandle, &setSize) != 0 ||
        DUP_askChanSetParam(chan.dupHandle, &setRotation) != 0) {
        LOG_ERROR("Frame Out Ask Chn Set Prm Failed !!!");
        return -1;
    }
    return 0;
}

u32 FrameOut_drvCheckCropScaleInfo(const CAPT_CROP_SCALE &a, const CAPT_CROP_SCALE &b)
{
    return a.mode == b.mode && a.reserved1 == b.reserved1 && a.uiX == b.uiX && a.uiY == b.uiY &&
           a.uiW == b.uiW && a.uiH == b.uiH;
}

/** Cuts the host's window out of the visible camera's pictures. */
void crop(const FRAME_OUT_CHAN_INFO &chan, const CAPT_CROP_SCALE &window)
{
    // The sizes are rounded up before they are checked: a width of 253 becomes 256 and passes, one
    // of 252 stays and is refused.
    u32 width = dsp::alignUp(window.uiW, 4);
    u32 height = dsp::alignUp(window.uiH, 4);
    if (width < smallestCrop || height < smallestCrop) {
        LOG_ERROR("W or H after align_4 is smaller than 256, stVideoCropInfo.uiW = %d , "
                  "stVideoCropInfo.uiH = %d !!!",
                  window.uiW, window.uiH);
        return;
    }
    DUP_CROP_ATTR attr = {window.mode, window.uiX, window.uiY, width, height, 1};
    if (chan.rotation) { // the host counts in the upright picture
        // The remaining quarter turns lead from the upright picture back to the captured one:
        // rotation 1 needs 3 more. Width and height change places below for the same reason.
        const SAL_CROP captured = dsp::turnWindow({window.uiX, window.uiY, window.uiW, window.uiH},
                                                  {shortSide, longSide}, 4 - chan.rotation);
        attr = {window.mode, captured.left, captured.top, height, width, 1};
    }
    bool isOwn = dsp::cropsLatestFrames();
    DUP_CMD_PRM set = {isOwn ? DUP_CMD_SET_OUTEXCHN_CROP : DUP_CMD_SET_PHYINCHN_CROP, &attr};
    if (DUP_askChanSetParam(chan.dupHandle, &set) != 0)
        LOG_ERROR("DUP_askChanSetParam, cmd  DUP_CMD_SET_OUTCHN_CROP ERROR !!!");
}

u32 countHeld(const FRAME_OUT_CHAN_INFO &chan)
{
    // Adding the slot count first keeps the unsigned difference from wrapping: write index 1 and
    // read index 4 give (1 + 5 - 4) % 5 = 2.
    return (chan.uiWIdx + FRAME_OUT_SLOTS - chan.uiRIdx) % FRAME_OUT_SLOTS;
}

/** Gives the oldest picture back once there are enough newer ones. */
bool retireOldest(FRAME_OUT_CHAN_INFO &chan)
{
    // With fewer than three pictures there is nothing to give back. With three, one goes and the
    // next take makes it three again, so the ring of five never fills up and equal indexes can
    // only mean an empty one.
    if (countHeld(chan) < heldPictures)
        return true;
    FRAME_OUT_SLOT &slot = chan.slots[chan.uiRIdx];
    slot.info.valid = 0; // a consumer that is late can tell
    // After a failure uiRIdx stays where it is, so the next round tries to give the same picture
    // back again.
    if (DUP_askChanPutFrame(chan.dupHandle, &slot.frame) != 0) {
        LOG_DEBUG("DUP_askChanPutFrame error !!!");
        return false;
    }
    chan.uiRIdx = (chan.uiRIdx + 1) % FRAME_OUT_SLOTS;
    return true;
}

void saveFrame(FRAME_OUT_CHAN_INFO &chan, const SAL_FRAME_BUF &frame)
{
    char path[128];
    snprintf(path, sizeof(path), "%sFrameOut_%s_yuv_%dx%d_%d.nv12", dsp::dataFolder,
             chan.chan == 0 ? "VisIn" : "IRIn", frame.width, frame.height, chan.savedCount);
    if (HAL_saveOneFrame(&frame, path) != 0)
        LOG_ERROR("HAL_saveOneFrame error ");
    // Cleared even if writing failed, so one request makes one attempt. The count goes into the
    // file name and keeps later pictures from overwriting earlier ones.
    chan.save = 0;
    chan.savedCount++;
}

bool takeNext(FRAME_OUT_CHAN_INFO &chan)
{
    FRAME_OUT_SLOT &slot = chan.slots[chan.uiWIdx];
    // A negative result is logged, a positive one passed over in silence. Either way uiWIdx stays,
    // and the next round fills the same slot.
    if (i32 result = DUP_askChanGetFrame(chan.dupHandle, &slot.frame)) {
        if (result < 0)
            LOG_WARN("Get frame error, FrameOut %d ,uiWIdx %d uiRIdx %d uiDist %d(%d) !!!",
                     chan.chan, chan.uiWIdx.load(), chan.uiRIdx, countHeld(chan), heldPictures);
        return false;
    }
    // Marked before uiWIdx moves on, so a consumer that picks the slot as the newest finds it
    // valid.
    slot.info.valid = 1;
    if (chan.save)
        saveFrame(chan, slot.frame);
    chan.uiWIdx = (chan.uiWIdx + 1) % FRAME_OUT_SLOTS; // readers see it from now on
    return true;
}

void *FrameOut_drvProcDataThrMain(void *argument)
{
    auto &chan = *static_cast<FRAME_OUT_CHAN_INFO *>(argument);
    LOG_WARN("Frame Out Proc Data Thr Create !!!");
    ENTER_THREAD("FrameOut_drvProcDataThrMain");
    SAL_msleep(startPause);

    bool followsWindow = dsp::scalesCapture() && chan.chan == 0;
    CAPT_CROP_SCALE windows[2], lastWindow = {};
    dsp::FrameRate rate;
    for (;;) {
        if (auto fps = rate.due(chan.FpsTime))
            LOG_INFO("Video FrameOut Get %s Frame Fps :[%d] !!!", chan.chan == 0 ? "WL" : "IR",
                     *fps);
        if (followsWindow) {
            Capt_drvGetCropScaleInfo(windows);
            if (!FrameOut_drvCheckCropScaleInfo(windows[0], lastWindow))
                crop(chan, windows[0]);
            // Remembered even if crop() refused it, so an unusable window is logged once and not
            // in each round. A first window of all zeros equals the initial one and sets nothing.
            lastWindow = windows[0];
        }
        if (chan.uiDebug == 1)
            LOG_INFO("FrameOut chn %d uiWIdx %d uiRIdx %d uiDist %d(%d) !!!", chan.chan,
                     chan.uiWIdx.load(), chan.uiRIdx, countHeld(chan), heldPictures);
        // No picture is taken while the oldest can't be given back; otherwise the thread would
        // hold more than three.
        bool isTaken = retireOldest(chan) && takeNext(chan);
        if (isTaken)
            rate.count();
        SAL_msleep(isTaken ? takenPause : failedPause);
    }
}

i32 FrameOut_drvCreate(FRAME_OUT_CHAN_INFO &chan)
{
    if (chan.thread) // since a start that failed later
        return 0;
    if (FrameOut_drvGetDupOutChn(chan) != 0) {
        LOG_ERROR("Frame Out Get Dup Out Chn Failed !!!");
        return -1;
    }
    return SAL_thrCreate(&chan.thread, FrameOut_drvProcDataThrMain, dsp::middlePriority(), 0,
                         &chan);
}

/** Whether a consumer asks for a channel that exists; a refusal is logged. */
bool isUsable(u32 chn, const LATEST_FRAME_REF *ref)
{
    u32 count = gstFrameOutDrvInfo.chanCount;
    if (!ref)
        LOG_ERROR("Input Data Info Is NULL !!!");
    else if (chn >= count)
        LOG_ERROR("Input Data Chn %d is Large Than %d !!!", chn, count);
    return ref && chn < count;
}

} // namespace

i32 FrameOut_drvInit()
{
    if (!dsp::usesLatestFrames()) {
        LOG_WARN("Not Used FrameOut !!!");
        return 0;
    }
    u32 count = FRAME_OUT_MAX_CHN;
    if (dsp::skipsMissingCameras())
        count = std::min(SystemPrm_getDspInitPara()->uiViChn, FRAME_OUT_MAX_CHN);
    for (u32 i = 0; i < count; i++) {
        gstFrameOutDrvInfo.stDrvChanInfo[i].chan = i;
        if (FrameOut_drvCreate(gstFrameOutDrvInfo.stDrvChanInfo[i]) != 0) {
            LOG_ERROR("Frame Out Create Failed !!!");
            return -1;
        }
    }
    // Set after the last channel, because isUsable() compares with it: until then even channels
    // whose thread already runs are refused.
    gstFrameOutDrvInfo.chanCount = count;
    LOG_WARN("FrameOut  CreateCnt:%d", count);
    return 0;
}

// Hands out pointers into the ring, not a copy. A consumer that works slowly should look at the
// valid mark again afterwards, as retireOldest() clears it before the picture goes back.
i32 FrameOut_drvGetFrame(u32 chn, LATEST_FRAME_REF *ref)
{
    if (!isUsable(chn, ref))
        return -1;
    FRAME_OUT_CHAN_INFO &chan = gstFrameOutDrvInfo.stDrvChanInfo[chn];
    // The slot before uiWIdx, which for index 0 is (0 + 5 - 1) % 5 = 4. Before the first picture
    // that slot isn't marked valid, so the request fails.
    u32 newest = (chan.uiWIdx + FRAME_OUT_SLOTS - 1) % FRAME_OUT_SLOTS;
    FRAME_OUT_SLOT &slot = chan.slots[newest];
    if (chan.uiDebug == 1)
        LOG_INFO("FrameOut chn %d Buffer index %d ,data valid %d !!!", chn, newest,
                 slot.info.valid.load());
    // A refused request empties the reference, so that the consumer doesn't go on with pointers
    // from an earlier one.
    if (slot.info.valid != 1 || !dsp::isCurrent(slot.frame)) {
        *ref = {};
        return -1;
    }
    *ref = {&slot.frame, &slot.info};
    return 0;
}

i32 FrameOut_drvPutFrame(u32 chn, const LATEST_FRAME_REF *ref)
{
    if (!isUsable(chn, ref))
        return -1;
    if (gstFrameOutDrvInfo.stDrvChanInfo[chn].uiDebug == 1)
        LOG_INFO("FrameOut chn %d Put Frame !!!", chn);
    return 0;
}

i32 FrameOut_drvSetFpsTime(u32 seconds)
{
    // The threads read the value in each round, so it also applies to the interval under way: 20
    // set after 60 seconds brings a report at once, over those 60.
    for (FRAME_OUT_CHAN_INFO &chan : gstFrameOutDrvInfo.stDrvChanInfo) {
        chan.FpsTime = seconds;
        LOG_WARN("gstFrameOutDrvInfo.stDrvChanInfo[%d].FpsTime = %d ",
                 u32(&chan - gstFrameOutDrvInfo.stDrvChanInfo), seconds);
    }
    return 0;
}
