#include "vproc/vpe_scale.h"

#include <mutex>

#include "platform/log.h"

LOG_SOURCE("DSP", "vpe");

namespace {

constexpr i32 refused = -10;

std::mutex scalerLock;
VPE_PROC_PRM scaler;

bool isValid(const SAL_FRAME_BUF *inFrame, SAL_FRAME_BUF *const outFrames[],
             const VPE_MUL_CHN_SCALE_PRM *request)
{
    if (!inFrame)
        LOG_ERROR("pstInFrameBuf Is NULL !!!");
    else if (!outFrames)
        LOG_ERROR("pstOutFrameBuf Is NULL !!!");
    else if (!request)
        LOG_ERROR("pstScalePrm Is NULL !!!");
    else if (request->count == 0 || request->count > VPE_OUT_MAX)
        LOG_ERROR("bufCnt[%d] Is over chnNum[%d] !!!", request->count, VPE_OUT_MAX);
    else
        return true;
    return false;
}

/** Links the frames, so that one push fills them all. */
void chain(SAL_FRAME_BUF *const frames[], u32 count)
{
    for (u32 i = 0; i < count; i++) {
        SOC_VIDEO_FRAME &record = *frames[i]->pVideoFrame;
        record.signature = SOC_FRAME_SIGNATURE;
        record.bufferSize = frames[i]->bufLen;
        record.next = i + 1 < count ? frames[i + 1]->pVideoFrame : nullptr;
    }
}

} // namespace

i32 vpe_MulChnScaleFrame(const SAL_FRAME_BUF *inFrame, SAL_FRAME_BUF *const outFrames[],
                         const VPE_MUL_CHN_SCALE_PRM *request)
{
    if (!isValid(inFrame, outFrames, request))
        return refused;
    u32 widths[VPE_OUT_MAX];
    u32 heights[VPE_OUT_MAX];
    for (u32 i = 0; i < request->count; i++) {
        if (!outFrames[i] || !outFrames[i]->pVideoFrame) {
            LOG_ERROR("pstOutFrameBuf[%d] Is NULL !!!", i);
            return refused;
        }
        widths[i] = outFrames[i]->width;
        heights[i] = outFrames[i]->height;
    }

    std::lock_guard guard(scalerLock);
    scaler.outCnt = VPE_OUT_MAX;
    if (i32 ret = vpe_halGetResource(&scaler, 0)) {
        LOG_ERROR("vpe_halGetResource fail, ret=%d", ret);
        return refused;
    }
    scaler.inFrame = inFrame->pVideoFrame;
    i32 ret = vpe_halScalePrmInit(&scaler, request, widths, heights);
    if (ret != 0) {
        LOG_ERROR("vpe_halPrmInit fail, ret = %d \r", ret);
        return ret;
    }
    VPE_PROC_PRM *const prms[] = {&scaler};
    ret = vpe_halProcSet(prms, 1);
    if (ret != 0) {
        LOG_ERROR("vpe_halProcSet fail, ret = %d \r", ret);
        return ret;
    }
    chain(outFrames, request->count);
    ret = vpe_halProcOnlyPush(&scaler, outFrames[0]->pVideoFrame, 0);
    if (ret != 0) {
        LOG_ERROR("vpe_halProcOnlyPush fail, ret = %d \r", ret);
        return ret;
    }
    for (u32 i = 0; i < request->count; i++) { // all: what is not pulled stays in the unit
        if (i32 pulled = vpe_halProcPullRelease(&scaler, outFrames[i]->pVideoFrame, i)) {
            LOG_ERROR("vpe_halProcPullRelease fail, ret = %d \r", pulled);
            ret = ret ? ret : pulled;
        }
    }
    return ret;
}
