// Scales decoded pictures for the host and sets them on white. Called by the face module's
// picture-scaling command.
#include "picture/image_scale.h"

#include <algorithm>
#include <cstring>

#include "platform/align.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "platform/text.h"
#include "system/hardware_record.h"

LOG_SOURCE("DSP", "zor_imagescale");

namespace {

constexpr u32 frameSize = 1920 * 1088 * 3 / 2;
constexpr u32 smallestSide = 2;
constexpr u32 largestWidth = 1920;
constexpr u32 largestHeight = 1080;
constexpr u8 whiteLuma = 0xFF;
constexpr u8 whiteChroma = 0x80;

/** What lies around a picture, in even numbers. */
struct Bands {
    u32 left;
    u32 right;
    u32 top;
    u32 bottom;
};

/** Two even bands; of an odd half, one row or column moves to the second. */
void splitBand(u32 total, u32 &first, u32 &second)
{
    first = dsp::alignDown(total / 2, 2);
    second = total - first;
}

void composePlane(u8 *dst, u32 dstPitch, const u8 *src, u32 srcPitch, u32 width, u32 height,
                  const Bands &bands, u8 white)
{
    const u32 wholeWidth = bands.left + width + bands.right;
    for (u32 y = 0; y < bands.top; y++, dst += dstPitch)
        memset(dst, white, wholeWidth);
    for (u32 y = 0; y < height; y++, dst += dstPitch, src += srcPitch) {
        memset(dst, white, bands.left);
        memcpy(dst + bands.left, src, width);
        memset(dst + bands.left + width, white, bands.right);
    }
    for (u32 y = 0; y < bands.bottom; y++, dst += dstPitch)
        memset(dst, white, wholeWidth);
}

i32 allocBuffer(SAL_FRAME_BUF &frame, const char *name, u32 size)
{
    void *address = nullptr;
    u32 ddr = dsp::largeDdr();
    if (HAL_memAlloc(name, &frame.phyAddr[0], &address, size, ddr) != 0)
        return -1;
    frame.virAddr[0] = static_cast<u8 *>(address);
    frame.dataFormat = SAL_FORMAT_NV12;
    frame.noFlush = 0;
    frame.bufLen = size;
    dsp::copyText(frame.name, name);
    return 0;
}

/** With the smallest stride. */
void describe(SAL_FRAME_BUF &frame, u32 width, u32 height)
{
    dsp::layOutNv12(frame, width, height, dsp::alignUp(width, 4));
}

/** Cuts the wanted size to even numbers; false when it is too large. */
bool cutToEven(u32 &width, u32 &height)
{
    width = dsp::alignDown(width, 2);
    height = dsp::alignDown(height, 2);
    if (width <= largestWidth && height <= largestHeight)
        return true;
    LOG_ERROR("Dfr_ImageScaleYUVPre dst image %dx%d is too large!!", width, height);
    return false;
}

} // namespace

i32 imageScaleBuffInit(SAL_FRAME_BUF *pInFrame, SAL_FRAME_BUF *pOutFrame)
{
    if (!pInFrame || !pOutFrame) {
        LOG_ERROR("Input pstBufPrm %p, pstVsize %p", pInFrame, pOutFrame);
        return -1;
    }
    if (allocBuffer(*pInFrame, "JpegScaleIn", frameSize) != 0) {
        LOG_ERROR("HAL_memAlloc failed bufsize %d!!!", frameSize);
        return -1;
    }
    if (allocBuffer(*pOutFrame, "JpegScaleOut", frameSize) != 0) {
        LOG_ERROR("HAL_memAlloc failed bufsize %d!!!", frameSize);
        HAL_memFree(pInFrame->phyAddr[0], pInFrame->virAddr[0]);
        return -1;
    }
    return 0;
}

i32 imageScaleNV12Pre(const SAL_FRAME_BUF *pSrcFrame, SAL_FRAME_BUF *pDstFrame, u32 dstW, u32 dstH)
{
    if (!cutToEven(dstW, dstH))
        return -1;
    const float srcW = static_cast<float>(dsp::alignDown(pSrcFrame->width, 2));
    const float srcH = static_cast<float>(dsp::alignDown(pSrcFrame->height, 2));
    const float across = srcW / dstW;
    const float down = srcH / dstH;
    const auto reduce = [](float side, float factor) {
        return std::max(dsp::alignDown(static_cast<u32>(side / factor), 2), smallestSide);
    };
    if (across < down)
        describe(*pDstFrame, reduce(srcW, down), dstH);
    else
        describe(*pDstFrame, dstW, reduce(srcH, across));
    return 0;
}

i32 imageJpegScaleProc(const SAL_FRAME_BUF *pSrcFrame, const SAL_FRAME_BUF *pDstFrame)
{
    if (HAL_bufQuickScale(pSrcFrame, pDstFrame) != 0) {
        LOG_ERROR("ZOR_ImageJpegScaleProc:HAL_bufQuickScaleI420 err !!!");
        return -1;
    }
    return 0;
}

i32 imageScaleNV12Padding(const SAL_FRAME_BUF *pScaledFrame, SAL_FRAME_BUF *pTargetFrame, u32 dstW,
                          u32 dstH)
{
    if (!cutToEven(dstW, dstH))
        return -1;
    const SAL_FRAME_BUF &scaled = *pScaledFrame;
    SAL_FRAME_BUF &target = *pTargetFrame;
    const float across = static_cast<float>(dstW) / scaled.width;
    const float down = static_cast<float>(dstH) / scaled.height;
    Bands bands = {};
    if (across > down)
        splitBand(dstW - scaled.width, bands.left, bands.right);
    else
        splitBand(dstH - scaled.height, bands.top, bands.bottom);

    describe(target, dstW, dstH);
    composePlane(target.virAddr[0], target.stride[0], scaled.virAddr[0], scaled.stride[0],
                 scaled.width, scaled.height, bands, whiteLuma);
    bands.top /= 2;
    bands.bottom /= 2;
    composePlane(target.virAddr[1], target.stride[1], scaled.virAddr[1], scaled.stride[1],
                 scaled.width, scaled.height / 2, bands, whiteChroma);
    return HAL_memFlushCache(target.virAddr[0], target.height * target.stride[0] * 3 / 2);
}
