// The picture of a channel that fills the device alone is shown as it is. All others are scaled
// into their windows in one picture, the lower channel first. It is shown when the upper one has
// come, too. A channel that is late for long is not waited for: its last picture stays.
#include "display/output/disp_merge.h"

#include <algorithm>

#include "display/disp_dev.h"
#include "display/output/disp_hal.h"
#include "platform/align.h"
#include "platform/clock.h"
#include "platform/frame_transform.h"
#include "platform/log.h"

LOG_SOURCE("DSP_DISP", "disp_hal");

namespace {

constexpr u32 longLate = 20; // pictures of the other channel in the meantime

static_assert(DISP_CHN_NUM_MAX == 2, "a channel has one other beside it");

DISP_CHN *otherRunning(DISP_LAYER &layer, const DISP_CHN &chn)
{
    const u32 other = 1 - chn.uiChan;
    return other < layer.chnNum && layer.chn[other].enable ? &layer.chn[other] : nullptr;
}

bool isLongLate(const DISP_LAYER &layer, const DISP_CHN &chn)
{
    return layer.chnReadyFailedCnt[chn.uiChan] >= longLate;
}

/**
 * Whether the channel below has to come first. It does not wait for a channel that stands, or that
 * was late for long: then its last picture is there.
 */
bool mustWait(const DISP_LAYER &layer, const DISP_CHN &chn, const DISP_CHN *other)
{
    return other && chn.enable && dsp::isOver(chn, *other) &&
           !layer.dispSendChnReady[other->uiChan] && !isLongLate(layer, *other) &&
           !isLongLate(layer, chn);
}

void endCycle(DISP_LAYER &layer)
{
    std::ranges::fill(layer.dispSendChnReady, 0);
}

// --- Pixels --------------------------------------------------------------------------------------

/** Whether the device shows nothing but this picture; sources may leave out an odd rest. */
bool fillsDevice(const DISP_LAYER &layer, const DISP_CHN &chn, const SAL_FRAME_BUF &frame)
{
    const auto [x, y, w, h] = chn.stVoRegion;
    const bool isWhole = w == layer.vdecPpFrame.width && h == layer.vdecPpFrame.height;
    const bool isExact = frame.width == w && frame.height == h;
    return isWhole && (isExact || (frame.width == dsp::alignDown(w, 16) &&
                                   frame.height == dsp::alignDown(h, 16)));
}

/** The channel's window as the graphics engine takes it. */
SAL_CROP windowOf(const DISP_CHN &chn)
{
    const auto [x, y, w, h] = chn.stVoRegion;
    return {dsp::alignDown(x, 2), dsp::alignDown(y, 2), dsp::alignDown(w, 4), dsp::alignDown(h, 2)};
}

i32 scaleInto(SAL_FRAME_BUF target, const SAL_CROP &window, SAL_FRAME_BUF source,
              const SAL_CROP &part)
{
    source.crop = part;
    source.noFlush = 0;
    target.crop = window;
    i32 result = HAL_bufQuickCropScale(&source, &target);
    if (result != 0)
        LOG_ERROR("HAL_bufQuickScale err ret = %d", result);
    return result;
}

i32 copyMerged(const DISP_LAYER &layer)
{
    SAL_FRAME_BUF source = layer.mergeFrame;
    source.noFlush = 1; // only the SoC's units have touched it
    if (HAL_bufQuickCopy(&source, &layer.vdecPpFrame) == 0)
        return 0;
    LOG_ERROR("disp merge copy failed!!");
    return -1;
}

i32 push(u32 voDev, const SAL_FRAME_BUF &frame)
{
    if (!frame.pVideoFrame) {
        LOG_ERROR("pFrame error ");
        return -1;
    }
    if (i32 result = Disp_halPushInFrame(Disp_halGetVoutPath(voDev), frame.pVideoFrame)) {
        LOG_ERROR("Disp_halPushInFrame : %d!!!", result);
        return -1;
    }
    return 0;
}

// --- Cycles --------------------------------------------------------------------------------------

/** When a second channel comes, what the device shows is where both go on. */
i32 noteChannels(DISP_LAYER &layer, const DISP_CHN &chn, u32 count)
{
    if (count == layer.sentChnCnt)
        return 0;
    LOG_INFO("Disp_halSendFrame:pDispDev->szLayer.chnCnt=%d,pDispDev->szLayer.dispSendChnReady[%d]="
             "%d",
             count, chn.uiChan, layer.dispSendChnReady[chn.uiChan]);
    if (count == 2 && HAL_bufQuickCopy(&layer.vdecPpFrame, &layer.mergeFrame) != 0)
        return -1;
    layer.sentChnCnt = count;
    return 0;
}

void noteLongLate(DISP_LAYER &layer, const DISP_CHN &other)
{
    constexpr u32 many = 100;
    if (++layer.forcedCnt <= many)
        return;
    LOG_WARN("Disp chn[%d] layer[%d] stop, and force set true!!!", other.uiChan, other.layer);
    layer.forcedCnt = 0;
}

/** Puts a picture into the merged one; 1 when that can be shown, 0 when it waits for the other. */
i32 place(DISP_LAYER &layer, const DISP_CHN &chn, const DISP_CHN *other, const SAL_FRAME_BUF &frame,
          bool isStill)
{
    const SAL_FRAME_BUF &target = other ? layer.mergeFrame : layer.vdecPpFrame;
    if (scaleInto(target, windowOf(chn), frame, {0, 0, frame.width, frame.height}) != 0)
        return -1;
    layer.dispSendChnReady[chn.uiChan] = 1;
    layer.chnReadyFailedCnt[chn.uiChan] = isStill ? longLate : 0; // nobody waits for the next still
    if (!other || layer.dispSendChnReady[other->uiChan])
        return 1;

    const bool isOtherLate = isLongLate(layer, *other);
    if (isOtherLate)
        noteLongLate(layer, *other);
    if (dsp::isOver(chn, *other))
        return 1;
    if (!isOtherLate && !isStill) {
        layer.chnReadyFailedCnt[other->uiChan]++;
        return 0;
    }
    const SAL_CROP window = windowOf(*other);
    return scaleInto(layer.mergeFrame, window, layer.vdecPpFrame, window) == 0 ? 1 : -1;
}

i32 showWhole(u32 voDev, DISP_LAYER &layer, const SAL_FRAME_BUF &frame)
{
    std::ranges::fill(layer.chnReadyFailedCnt, 0); // the merged picture gets old: both have to come
    return push(voDev, frame);
}

i32 showMerged(u32 voDev, DISP_LAYER &layer, const DISP_CHN &chn, const DISP_CHN *other,
               const SAL_FRAME_BUF &frame, bool isStill)
{
    i32 placed = place(layer, chn, other, frame, isStill);
    if (placed == 0)
        return 0;
    endCycle(layer);
    if (placed < 0 || (other && copyMerged(layer) != 0))
        return -1;
    return push(voDev, layer.vdecPpFrame);
}

} // namespace

i32 Disp_halSendFrame(u32 voDev, u32 uiChan, const SAL_FRAME_BUF *frame, bool isStill)
{
    constexpr u32 waitMs = 5;
    const u32 mostWaits = isStill ? 10 : 5; // no next one comes: it gives a camera its time
    if (!frame) {
        LOG_ERROR("sal_buff error ");
        return -1;
    }
    DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev) {
        LOG_ERROR("Disp_drvGetDev failed!");
        return -1;
    }
    DISP_LAYER &layer = dev->szLayer;
    if (uiChan >= layer.chnNum) {
        LOG_ERROR("Disp_drvGetDevChn failed!");
        return -1;
    }
    const DISP_CHN &chn = layer.chn[uiChan];

    std::unique_lock lock(layer.layerMutexHdl);
    const DISP_CHN *other = otherRunning(layer, chn);
    for (u32 waits = 0; mustWait(layer, chn, other); other = otherRunning(layer, chn)) {
        if (waits++ == mostWaits) {
            if (isStill)
                break;
            layer.chnReadyFailedCnt[other->uiChan]++;
            return 0;
        }
        lock.unlock();
        SAL_msleep(waitMs);
        lock.lock();
    }
    if (noteChannels(layer, chn, other ? 2 : 1) != 0)
        return -1;
    return !other && !isStill && fillsDevice(layer, chn, *frame)
               ? showWhole(voDev, layer, *frame)
               : showMerged(voDev, layer, chn, other, *frame, isStill);
}
