// Allocates frames in media memory, and translates between the library's descriptor and the SoC's
// frame record. Called wherever a picture enters or leaves a SoC unit.
#include "platform/frame.h"

#include <algorithm>

#include "platform/align.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "platform/text.h"

LOG_SOURCE("DSP", "hal_bufTransform");

namespace {

constexpr u32 smallestSide = 16;
constexpr u32 largestWidth = 2688;
constexpr u32 largestHeight = 1940;
constexpr u32 blockSpare = 512; // room that the SoC's units expect behind the pixels

/** A frame filled from a SoC record keeps the record's DDR id in poolId. */
u32 ddrOf(const SAL_FRAME_BUF &buf)
{
    return buf.poolId == 0 || buf.poolId == HAL_DDR_FIRST ? HAL_DDR_FIRST : HAL_DDR_SECOND;
}

/** Lays out the picture in the descriptor and in its SoC record. */
void setStride(SAL_FRAME_BUF &buf, u32 stride)
{
    dsp::layOutNv12(buf, buf.width, buf.height, stride);
    for (u32 plane : {0, 1}) {
        buf.pVideoFrame->lineOffset[plane] = stride;
        buf.pVideoFrame->phyAddr[plane] = buf.phyAddr[plane];
    }
}

} // namespace

bool dsp::hasFrameOf(u32 width, u32 height)
{
    return width >= smallestSide && width <= largestWidth && height >= smallestSide &&
           height <= largestHeight;
}

void dsp::layOutNv12(SAL_FRAME_BUF &buf, u32 width, u32 height, u32 stride)
{
    buf.width = width;
    buf.height = height;
    buf.stride[0] = stride;
    buf.stride[1] = stride;
    buf.virAddr[1] = buf.virAddr[0] + stride * height;
    buf.phyAddr[1] = buf.phyAddr[0] + stride * height;
}

i32 HAL_getVideotFrameStructure(SAL_FRAME_BUF *buf)
{
    if (!buf) {
        LOG_ERROR("input param is null !");
        return -1;
    }
    if (buf->name[0] == '\0')
        dsp::copyText(buf->name, "unKnow");
    buf->pVideoFrame = dsp::allocRecord<SOC_VIDEO_FRAME>(buf->name);
    if (!buf->pVideoFrame) {
        LOG_ERROR("malloc error !");
        return -1;
    }
    return 0;
}

i32 HAL_putVideotFrameStructure(SAL_FRAME_BUF *buf)
{
    if (!buf) {
        LOG_ERROR("input param is null !");
        return -1;
    }
    if (buf->pVideoFrame && SAL_allocMemFree(buf->pVideoFrame) != 0)
        return -1;
    buf->pVideoFrame = nullptr;
    return 0;
}

i32 HAL_getVideotFrameBuff(SAL_FRAME_BUF *buf)
{
    if (!buf) {
        LOG_ERROR("pstSal_buff %p", buf);
        return -1;
    }
    if (!dsp::hasFrameOf(buf->width, buf->height)) {
        LOG_ERROR("pstSal_buff width %d height %d ", buf->width, buf->height);
        return -1;
    }
    if (HAL_getVideotFrameStructure(buf) != 0) {
        LOG_ERROR("HAL_getVideotFrameStructure SAL_FAIL ");
        return -1;
    }

    u32 size = dsp::alignUp(buf->width, 16) * dsp::alignUp(buf->height, 16) * 12 / 8 + blockSpare;
    HAL_BLK_MEM_PRM request = {};
    request.poolType = HAL_POOL_COMMON;
    request.ddrId = ddrOf(*buf);
    request.blkSize = std::max(size, HAL_SMALLEST_BLOCK);
    request.mapSize = size;
    HAL_BLK_MEM_INFO block = {};
    if (HAL_blkMemAlloc(buf->name, &request, &block) != 0) {
        if (HAL_putVideotFrameStructure(buf) != 0)
            LOG_ERROR("HAL_putVideotFrameStructure SAL_FAIL ");
        LOG_ERROR("mod: %d, HAL_blkMemAlloc failed !!!", request.modId);
        return -1;
    }

    SOC_VIDEO_FRAME &record = *buf->pVideoFrame;
    record.signature = SOC_FRAME_SIGNATURE;
    record.ddrId = request.ddrId;
    record.pixelFormat = SOC_FORMAT_NV12;
    record.width = buf->width;
    record.height = buf->height;
    record.planeWidth[0] = buf->width;
    record.planeWidth[1] = buf->width / 2;
    record.planeHeight[0] = buf->height;
    record.planeHeight[1] = buf->height / 2;
    record.block = block.blk;

    buf->tag = SAL_FRAME_TAG;
    buf->dataFormat = SAL_FORMAT_NV12;
    buf->bufLen = size;
    buf->virAddr[0] = block.virAddr;
    buf->phyAddr[0] = block.phyAddr;
    setStride(*buf, dsp::alignUp(buf->width, 4));
    return 0;
}

i32 HAL_getVdLnOff16FrameBuff(SAL_FRAME_BUF *buf)
{
    if (HAL_getVideotFrameBuff(buf) != 0)
        return -1;
    setStride(*buf, dsp::alignUp(buf->width, 16)); // the block has room for it
    return 0;
}

i32 HAL_putVideotFrameBuff(SAL_FRAME_BUF *buf)
{
    if (!buf || !buf->pVideoFrame) {
        LOG_ERROR("pstSal_buff %p", buf);
        return -1;
    }
    HAL_BLK_MEM_INFO block = {};
    block.blk = buf->pVideoFrame->block;
    block.virAddr = buf->virAddr[0];
    block.mapSize = buf->bufLen;
    if (HAL_blkMemFree(&block) != 0) {
        LOG_ERROR("HAL_blkMemFree failed !!!");
        return -1;
    }
    if (HAL_putVideotFrameStructure(buf) != 0) {
        LOG_ERROR("HAL_putVideotFrameStructure SAL_FAIL ");
        return -1;
    }
    buf->tag = 0;
    buf->dataFormat = 0;
    buf->bufLen = 0;
    for (u32 plane : {0, 1}) {
        buf->virAddr[plane] = nullptr;
        buf->stride[plane] = 0;
    }
    return 0;
}

i32 HAL_frameBuffToSalBuff(const SAL_FRAME_BUF *src, SAL_FRAME_BUF *dst)
{
    if (!src || !dst) {
        LOG_ERROR("pstSrc %p pstDst %p ", src, dst);
        return -1;
    }
    if (!src->pVideoFrame) {
        LOG_ERROR("pstSal_buff %p", src);
        return -1;
    }
    const SOC_VIDEO_FRAME &record = *src->pVideoFrame;
    bool isGrey = record.pixelFormat == SOC_FORMAT_GREY;
    u32 pixelBytes = record.lineOffset[0] * record.planeHeight[0];

    dst->bufLen = src->bufLen ? src->bufLen : isGrey ? pixelBytes : pixelBytes * 3 / 2;
    for (u32 plane : {0, 1}) {
        dst->stride[plane] = dsp::alignUp(record.lineOffset[plane], 4);
        dst->phyAddr[plane] = record.phyAddr[plane];
        dst->virAddr[plane] = src->virAddr[plane];
    }
    dst->poolId = record.ddrId;
    dst->width = record.width;
    dst->height = record.height;
    dst->dataFormat = isGrey ? SAL_FORMAT_GREY : SAL_FORMAT_NV12;
    dst->pts = record.timeUs;
    dst->frameCount = record.frameCount;
    dst->tag = SAL_FRAME_TAG;
    return 0;
}

i32 HAL_salBuffToFrameBuff(const SAL_FRAME_BUF *src, SAL_FRAME_BUF *dst)
{
    if (!src || !dst) {
        LOG_ERROR("pstSrc %p pstDst %p ", src, dst);
        return -1;
    }
    if (!dst->pVideoFrame) {
        LOG_ERROR("pstSal_buff %p", dst);
        return -1;
    }
    SOC_VIDEO_FRAME record = {};
    record.pixelFormat = SOC_FORMAT_NV12;
    record.planeHeight[0] = src->height;
    record.planeHeight[1] = src->height / 2;
    for (u32 plane : {0, 1}) {
        record.planeWidth[plane] = src->width;
        record.lineOffset[plane] = src->stride[plane];
        record.phyAddr[plane] = src->phyAddr[plane];
    }
    *dst->pVideoFrame = record;
    return 0;
}

void HAL_salBuffUpdateStruct(SAL_FRAME_BUF *buf, u32 width, u32 height, u32 align)
{
    if (!buf) {
        LOG_ERROR("pDstFrame %p ", buf);
        return;
    }
    u32 mask = std::min(align, 16U) - 1;
    u32 stride = align ? (width + mask) & ~mask : width;
    dsp::layOutNv12(*buf, width, height, stride);
    buf->dataFormat = SOC_FORMAT_NV12;
    buf->bufLen = stride * height * 3 / 2;
}

i32 HAL_saveOneFrame(const SAL_FRAME_BUF *buf, const char *path)
{
    if (!buf) {
        LOG_ERROR("pstSal_buff error ");
        return -1;
    }
    if (buf->phyAddr[0] == 0) {
        LOG_ERROR("HAL_memFdToPhyAddr error !!\r");
        return -1;
    }
    u32 size = buf->height * buf->stride[0] * 3 / 2;
    LOG_INFO("<lineOff:%d>,<width:%d>,<height:%d>,<mmpSize:%d>", buf->stride[0], buf->width,
             buf->height, size);
    void *pixels = HAL_memMmap(0, buf->phyAddr[0], size);
    if (!pixels) {
        LOG_ERROR("memory map error !!\r");
        return -1;
    }
    i32 written = SAL_WriteFile(path, pixels, size);
    if (written != 0)
        LOG_ERROR("SAL_dumpDataToFile error !!\r");
    i32 unmapped = HAL_memUmap(pixels, size);
    if (unmapped != 0)
        LOG_ERROR("HAL_memUmap(%d) !!\r", unmapped);
    if (written != 0 || unmapped != 0)
        return -1;
    LOG_WARN("Save yuv OK!");
    return 0;
}

u32 HAL_calcYuvBufSize(u32 width, u32 height)
{
    return dsp::alignUp(width * height * 12 / 8, 4) + blockSpare;
}
