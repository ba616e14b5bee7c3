// Lends pictures of the video-processing unit in place, through a few records of each channel.
#include "vproc/dup_frame.h"

#include <bit>

#include "board/soc/processing.h"
#include "platform/cleanup.h"
#include "platform/log.h"
#include "vproc/dup_hal_chn.h"

LOG_SOURCE("DSP", "dup_hal");

namespace {

constexpr u32 longestWait = 1000; // milliseconds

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

i32 release(const DUP_HAL_CHN &chn, u32 ch, const SOC_VIDEO_FRAME *record)
{
    i32 ret = hd_videoproc_release_out_buf(chn.path, record);
    if (ret != 0)
        LOG_ERROR(" Put Out Chn 0x%x Frame Failed, %d !!!", ch, ret);
    return ret;
}

} // namespace

i32 Dup_halGetOutChnFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame)
{
    if (!isUsable(hal, frame))
        return -1;
    DUP_HAL_CHN &chn = hal->prm->chn[ch];
    u32 slot = takeSlot(chn.usedMask);
    if (slot == DUP_FRAME_SLOTS) {
        LOG_ERROR("Dup out chn %d No Buff to Get Video Frame , uiUsed %d !!!!", ch,
                  chn.usedMask.load());
        return -1;
    }
    dsp::Cleanup giveSlotBack([&] { chn.usedMask &= ~(1U << slot); });

    SOC_VIDEO_FRAME &record = chn.frames[slot];
    for (;;) {
        record = {};
        if (i32 ret = hd_videoproc_pull_out_buf(chn.path, &record, longestWait)) {
            LOG_WARN("get Out Chn 0x%x Frame Failed, %d !!!", ch, ret);
            return -1;
        }
        SOC_PROCESSING_OUTPUT wanted;
        bool isKnown = dsp::readOutput(dsp::channelKind(ch), chn.path, wanted) == 0;
        if (isKnown && record.width == wanted.width && record.height == wanted.height)
            break;

        // The unit has held a picture of the size before.
        LOG_INFO("[outchan %d] get frame w %d h %d error ,need  w %d, h %d !!!", ch, record.width,
                 record.height, wanted.width, wanted.height);
        if (release(chn, ch, &record) != 0 || !isKnown)
            return -1;
    }
    giveSlotBack.dismiss();
    frame->pVideoFrame = &record;
    frame->frameNum = slot;
    frame->width = record.planeWidth[0];
    frame->height = record.planeHeight[0];
    return 0;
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
    DUP_HAL_CHN &chn = hal->prm->chn[ch];
    i32 ret = release(chn, ch, frame->pVideoFrame);
    // Not before: whoever takes the slot next clears the record.
    chn.usedMask &= ~(1U << frame->frameNum % DUP_FRAME_SLOTS);
    return ret == 0 ? 0 : -1;
}

i32 Dup_halFillFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame)
{
    if (!isUsable(hal, frame))
        return -1;
    frame->pVideoFrame = &hal->prm->chn[ch].frames[0];
    *frame->pVideoFrame = {};
    return 0;
}
