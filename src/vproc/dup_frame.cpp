// Lends pictures of the video-processing unit in place, through a few records of each channel.
#include "vproc/dup_frame.h"

#include <bit>

#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "soc/processing.h"
#include "vproc/dup_hal_chn.h"

LOG_SOURCE("DSP", "dup_hal");

namespace {

// In milliseconds.
constexpr u32 longestWait = 100;
constexpr u32 longestSilence = 1000;

/**
 * In microseconds, before a picture is asked for. The unit works ahead and holds each channel's
 * next picture ready, however old it gets: nobody may see or judge who stood there hours ago.
 */
constexpr u64 oldestPicture = 300'000;

/** Takes the first free slot; DUP_FRAME_SLOTS when all are lent. */
u32 takeSlot(std::atomic<u32> &usedMask)
{
    u32 used = usedMask;
    u32 slot;
    do {
        slot = std::countr_one(used);
        if (slot >= DUP_FRAME_SLOTS)
            return DUP_FRAME_SLOTS;
    } while (!usedMask.compare_exchange_weak(used, used | 1U << slot));
    return slot;
}

bool isUsable(const DUP_HAL_MODULE *hal, const SAL_FRAME_BUF *frame)
{
    if (hal && frame)
        return true;
    LOG_ERROR(hal ? "pst %p" : "pstDupHalModule %p", nullptr);
    return false;
}

/** Gives a slot's picture back to the unit: now or, when that refuses, before the next pull. */
i32 giveBack(DUP_HAL_CHN &chn, u32 slot)
{
    u32 bit = 1U << slot;
    i32 ret = hd_videoproc_release_out_buf(chn.path, &chn.frames[slot]);
    if (ret != 0) {
        chn.refusedMask |= bit;
        return ret;
    }
    chn.refusedMask &= ~bit;
    chn.usedMask &= ~bit; // not before: whoever takes the slot next clears the record
    return 0;
}

void giveRefusedBack(DUP_HAL_CHN &chn)
{
    u32 refused = chn.refusedMask.exchange(0);
    for (u32 slot = 0; slot < DUP_FRAME_SLOTS; slot++)
        if (refused & 1U << slot)
            giveBack(chn, slot);
}

/** Tells of a camera that gives no pictures, once for all its channels, then once a minute. */
void noteSilence(DUP_HAL_MOD_PRM &prm, u32 ch)
{
    const u64 now = SAL_getTimeOfJiffies();
    u64 since = 0;
    if (prm.chn[ch].silentSince.compare_exchange_strong(since, now) || now - since < longestSilence)
        return;
    if (prm.silence.isDue())
        LOG_WARN("Out Chn 0x%x has no picture since %llu ms !!!", ch, now - since);
}

} // namespace

i32 Dup_halGetOutChnFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame)
{
    if (!isUsable(hal, frame))
        return -1;
    DUP_HAL_CHN &chn = hal->prm->chn[ch];
    giveRefusedBack(chn);
    const u64 asked = hd_gettime_us(); // once: what a slow machine makes from now on is new
    for (;;) {
        u32 slot = takeSlot(chn.usedMask);
        if (slot == DUP_FRAME_SLOTS) {
            LOG_ERROR("Dup out chn %d No Buff to Get Video Frame , uiUsed %d !!!!", ch,
                      chn.usedMask.load());
            return -1;
        }
        dsp::Cleanup freeSlot([&] { chn.usedMask &= ~(1U << slot); });
        SOC_VIDEO_FRAME &record = chn.frames[slot];
        record = {};
        i32 ret = hd_videoproc_pull_out_buf(chn.path, &record, longestWait);
        if (ret == SOC_PROCESSING_NO_PICTURE || ret == SOC_PROCESSING_NO_DECODED_PICTURE) {
            noteSilence(*hal->prm, ch);
            return DUP_NOTHING_YET;
        }
        if (ret != 0) {
            LOG_WARN("get Out Chn 0x%x Frame Failed, %d !!!", ch, ret);
            return -1;
        }
        chn.silentSince = 0;
        freeSlot.dismiss();
        frame->pVideoFrame = &record;
        frame->frameNum = slot;
        frame->width = record.planeWidth[0];
        frame->height = record.planeHeight[0];
        SOC_PROCESSING_OUTPUT wanted;
        bool isKnown = dsp::readOutput(dsp::channelKind(ch), chn.path, wanted) == 0;
        bool hasSize = record.width == wanted.width && record.height == wanted.height;
        if (isKnown && hasSize && record.timeUs + oldestPicture >= asked)
            return 0;

        // The unit has held it ready: it is old, or of the size before.
        if (!hasSize)
            LOG_INFO("[outchan %d] get frame w %d h %d error ,need  w %d, h %d !!!", ch,
                     record.width, record.height, wanted.width, wanted.height);
        if (Dup_halPutOutChnFrame(hal, ch, frame) != 0 || !isKnown)
            return -1;
    }
}

i32 Dup_halPutOutChnFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame)
{
    if (!isUsable(hal, frame))
        return -1;
    if (ch >= DUP_MAX_CHN) {
        LOG_ERROR("outChn %d, max chan %d", ch, DUP_MAX_CHN);
        return -1;
    }
    if (!frame->pVideoFrame) {
        LOG_ERROR("vb already release !!");
        return 0;
    }
    if (i32 ret = giveBack(hal->prm->chn[ch], frame->frameNum % DUP_FRAME_SLOTS)) {
        LOG_ERROR(" Put Out Chn 0x%x Frame Failed, %d !!!", ch, ret);
        return -1;
    }
    return 0;
}

i32 Dup_halFillFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame)
{
    if (!isUsable(hal, frame))
        return -1;
    frame->pVideoFrame = &hal->prm->chn[ch].frames[0];
    *frame->pVideoFrame = {};
    return 0;
}
