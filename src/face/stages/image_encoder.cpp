#include "face/stages/image_encoder.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "encode/jpeg_drv.h"
#include "face/dfr_buffer.h"
#include "platform/align.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr u32 lineAlign = 4; // of the encoder

/** What to code of a frame: chroma wants even numbers. */
SAL_CROP partOf(const SAL_FRAME_BUF &frame)
{
    const SAL_CROP &crop = frame.crop;
    return {dsp::alignDown(crop.left, 2), dsp::alignDown(crop.top, 2),
            dsp::alignDown(crop.width ? crop.width : frame.width, 2),
            dsp::alignDown(crop.height ? crop.height : frame.height, 2)};
}

/** Makes the staging frame a picture of that size; -1 when it has no room for it. */
i32 stage(SAL_FRAME_BUF &staged, u32 width, u32 height)
{
    const u32 stride = dsp::alignUp(width, lineAlign);
    if (u64(stride) * height * 3 / 2 > staged.bufLen) {
        LOG_ERROR("Input yuv buffer size error, srcw %u, srch %u ", width, height);
        return -1;
    }
    dsp::layOutNv12(staged, width, height, stride);
    return 0;
}

/** From ordinary memory, which the encoder can't read. */
i32 copyByHand(const SAL_FRAME_BUF &frame, const SAL_CROP &part, SAL_FRAME_BUF &staged)
{
    if (stage(staged, part.width, part.height) != 0)
        return -1;
    const u32 stride = dsp::alignUp(frame.width, lineAlign);
    const u8 *luma = frame.virAddr[0] + part.top * stride + part.left;
    const u8 *chroma = frame.virAddr[0] + (frame.height + part.top / 2) * stride + part.left;
    for (u32 y = 0; y < part.height; y++)
        memcpy(staged.virAddr[0] + y * staged.stride[0], luma + y * stride, part.width);
    for (u32 y = 0; y < part.height / 2; y++)
        memcpy(staged.virAddr[1] + y * staged.stride[1], chroma + y * stride, part.width);
    HAL_memFlushCache(staged.virAddr[0], staged.stride[0] * part.height * 3 / 2);
    return 0;
}

i32 copyCrop(const SAL_FRAME_BUF &frame, SAL_CROP part, SAL_FRAME_BUF &staged)
{
    part.width = dsp::alignDown(part.width, lineAlign);
    if (stage(staged, part.width, part.height) != 0)
        return -1;
    SAL_FRAME_BUF source = frame;
    source.crop = part;
    staged.crop = {0, 0, part.width, part.height};
    if (i32 status = HAL_bufQuickCropScale(&source, &staged)) {
        LOG_ERROR("GFX COPY FAILED ret %x", status);
        return -1;
    }
    return 0;
}

i32 takeInPlace(const SAL_FRAME_BUF &frame, const SAL_CROP &part, SAL_FRAME_BUF &picture)
{
    const u32 stride = std::max(frame.stride[0], frame.width);
    if (frame.width % 2 || stride % lineAlign) {
        LOG_ERROR("Input image not align, srcWAlign %u, jpgWAlign %u,%d,%d",
                  dsp::alignUp(frame.width, lineAlign) - frame.width,
                  dsp::alignUp(part.width, lineAlign) - part.width, frame.width, stride);
        return -1;
    }
    if (frame.width < stride)
        LOG_WARN("Input image width align 2 & stride align 4");
    picture = frame;
    picture.width = part.width;
    picture.height = part.height;
    picture.stride[0] = picture.stride[1] = stride;
    return 0;
}

/** Finds or makes a picture that the encoder can read. */
i32 prepare(const SAL_FRAME_BUF &frame, SAL_FRAME_BUF &picture)
{
    const SAL_CROP part = partOf(frame);
    if (!frame.phyAddr[0])
        return copyByHand(frame, part, picture);
    if (frame.crop.width || frame.crop.height)
        return copyCrop(frame, part, picture);
    return takeInPlace(frame, part, picture);
}

u32 quality(DFR_DRV &drv)
{
    std::lock_guard guard(drv.lock);
    return drv.pstCurInProp.encQuality ? drv.pstCurInProp.encQuality : DFR_JPEG_QUALITY;
}

} // namespace

i32 Dfr_drvImageEnc(const SAL_FRAME_BUF *frame, u8 *jpegBuf, u32 *len)
{
    if (!frame || !jpegBuf || !len) {
        LOG_ERROR("input para is NULL! %p %p %p", frame, jpegBuf, len);
        return -1;
    }
    JPEG_SIZE size;
    if (Jpeg_drvGetPrm(JPEG_DEV_FACE, &size) != 0)
        return -1; // the start has said so
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    SAL_FRAME_BUF jpeg = {};
    jpeg.virAddr[0] = jpegBuf;
    jpeg.bufLen = std::exchange(*len, 0);
    jpeg.quality = quality(drv);
    if (jpeg.bufLen == 0) {
        LOG_ERROR("input para is NULL! %d", jpeg.bufLen);
        return -1;
    }
    if (!frame->phyAddr[0] && !frame->virAddr[0]) {
        LOG_ERROR("Input yuv buffer ptr is null ");
        return -1;
    }
    if (frame->width == 0 || frame->height == 0) {
        LOG_ERROR("Input yuv buffer size error, srcw %u, srch %u ", frame->width, frame->height);
        return -1;
    }
    std::lock_guard guard(drv.encodeLock);
    SAL_FRAME_BUF picture = drv.staging;
    if (!picture.virAddr[0]) {
        LOG_ERROR("input para is NULL!");
        return -1;
    }
    if (prepare(*frame, picture) != 0)
        return -1;
    if (Jpeg_drvEncDev(JPEG_DEV_FACE, &picture, &jpeg) != 0) {
        LOG_DEBUG("Jpeg_drvEncDev fail!");
        return -1;
    }
    *len = jpeg.bufLen;
    return 0;
}
