// When pictures are cut and scaled, they are what their SoC records say.
#include "display/disp_picture.h"

#include <cstring>

#include "platform/align.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP_DISP", "disp_hal");

namespace {

bool areGiven(const void *window, const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (window && src && src->pVideoFrame && dst && dst->pVideoFrame)
        return true;
    LOG_ERROR("input error, Error %p, %p, %p!!!", window, src, dst);
    return false;
}

SAL_FRAME_BUF describe(const SOC_VIDEO_FRAME &record)
{
    SAL_FRAME_BUF frame = {};
    frame.width = record.planeWidth[0];
    frame.height = record.planeHeight[0];
    frame.dataFormat = SAL_FORMAT_NV12;
    for (u32 plane : {0, 1}) {
        frame.phyAddr[plane] = record.phyAddr[plane];
        frame.stride[plane] = record.lineOffset[plane];
    }
    return frame;
}

} // namespace

i32 Disp_halGetVideoFrameBuf(SAL_FRAME_BUF *frame)
{
    if (HAL_getVdLnOff16FrameBuff(frame) != 0) {
        LOG_ERROR("HAL_getVideotFrameBuff error !!!");
        return -1;
    }
    return Disp_halClearFrameBuf(frame);
}

i32 Disp_halClearFrameBuf(const SAL_FRAME_BUF *frame)
{
    if (!frame || !frame->virAddr[0]) {
        LOG_ERROR("input error, Error %p!!!", frame);
        return -1;
    }
    memset(frame->virAddr[0], 0, frame->stride[0] * frame->height);
    memset(frame->virAddr[1], 128, frame->stride[1] * frame->height / 2);
    return HAL_memFlushCache(frame->virAddr[0], frame->bufLen);
}

i32 Disp_halFaceCrop(const SAL_CROP *window, const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(window, src, dst))
        return -1;
    SAL_FRAME_BUF from = describe(*src->pVideoFrame);
    SAL_FRAME_BUF to = describe(*dst->pVideoFrame);
    from.crop = *window;
    to.crop = {0, 0, window->width, window->height};
    i32 result = HAL_bufQuickCropScale(&from, &to);
    if (result != 0)
        LOG_ERROR("HAL_bufQuickScale err ret = %d", result);
    return result;
}

i32 Disp_halSetCropFrameInfo(const SAL_CROP *window, SAL_FRAME_BUF *frame)
{
    if (!areGiven(window, frame, frame))
        return -1;
    const auto [x, y, width, height] = *window;
    dsp::layOutNv12(*frame, width, height, dsp::alignUp(width, 16));
    SOC_VIDEO_FRAME &record = *frame->pVideoFrame;
    record.width = record.planeWidth[0] = width;
    record.height = record.planeHeight[0] = height;
    record.pixelFormat = SOC_FORMAT_NV12;
    for (u32 plane : {0, 1}) {
        record.lineOffset[plane] = frame->stride[plane];
        record.phyAddr[plane] = frame->phyAddr[plane];
    }
    return 0;
}

i32 Disp_halFrameScale(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(src, src, dst))
        return -1;
    const SAL_FRAME_BUF from = describe(*src->pVideoFrame);
    const SAL_FRAME_BUF to = describe(*dst->pVideoFrame);
    return HAL_bufQuickScale(&from, &to);
}
