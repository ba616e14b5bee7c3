/*
 * Gets memory for pictures and describes it as NV12. DfrHal_PhyAllocBuf checks the request, fills
 * in size and length, lets takeMemory() choose the source by allocType, and lays out the planes
 * last, when the first address is known. The private region is handed out by moving a cursor
 * forward; what is put back lowers a count but is not handed out again. regionLock guards its
 * fields.
 */
#include "face/engine/frames.h"

#include <mutex>

#include "face/dfr_hal.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "system/hardware_record.h"
#include "system/neural_memory.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

// 960 × 960 × 3 / 2 is 1382400 bytes; rounded up to whole pages of 4096 that makes 1384448.
constexpr u32 imageSize = 0x152000;

std::mutex regionLock;
DFR_MEM_REGION region;

i32 takeBlock(SAL_FRAME_BUF &frame, u32 size)
{
    const i32 block = HAL_memAllocFd("Dfr", HAL_DDR_FIRST, HAL_POOL_COMMON, size);
    if (block == -1) {
        LOG_ERROR("err:get block fail, blk = 0x%x", block);
        return -1;
    }
    frame.phyAddr[0] = HAL_memFdToPhyAddr(block);
    // Maps frame.bufLen bytes, so the length must be set before memory is taken.
    frame.virAddr[0] = static_cast<u8 *>(HAL_memMmap(0, frame.phyAddr[0], frame.bufLen));
    if (!frame.virAddr[0]) {
        LOG_ERROR("HAL_memMmap failed bufsize %d!!!", frame.bufLen);
        // The frame does not know the block yet, so it has to be given back here or it would be
        // lost.
        HAL_memFreeFd(block);
        return -1;
    }
    // Keeps the descriptor by which the block can be freed later.
    frame.poolId = block;
    return 0;
}

i32 takeMedia(SAL_FRAME_BUF &frame, u32 size)
{
    void *virAddr = nullptr;
    if (HAL_memAlloc("dfr", &frame.phyAddr[0], &virAddr, size, dsp::largeDdr()) != 0) {
        LOG_ERROR("HAL_memAlloc failed bufsize %d!!!", size);
        return -1;
    }
    frame.virAddr[0] = static_cast<u8 *>(virAddr);
    return 0;
}

i32 takeRegion(SAL_FRAME_BUF &frame)
{
    void *virAddr = DfrHal_PhyBufGetVir(frame.bufLen);
    if (!virAddr) {
        // engineRegion() takes regionLock itself; this works because DfrHal_PhyBufGetVir has
        // released it by now.
        const DFR_MEM_REGION now = dsp::engineRegion();
        LOG_ERROR("DfrHal_PhyBufGetVir failed ,bufSize:%d!!!", frame.bufLen);
        LOG_ERROR("bufLen:%d,allocCnt:%d,freeSize:%d", now.bufLen, now.allocCnt, now.freeSize);
        return -1;
    }
    frame.virAddr[0] = static_cast<u8 *>(virAddr);
    frame.phyAddr[0] = NT_MEM_GetPhyAddr(virAddr);
    return 0;
}

i32 takeMemory(SAL_FRAME_BUF &frame, u32 allocType)
{
    const u32 size = HAL_calcYuvBufSize(frame.width, frame.height);
    switch (allocType) {
    case DFR_ALLOC_BLOCK:
        return takeBlock(frame, size);
    case DFR_ALLOC_MEDIA:
        return takeMedia(frame, size);
    case DFR_ALLOC_REGION:
        return takeRegion(frame);
    // Nothing is taken for a lent buffer: its addresses must already be in the frame.
    default: // DFR_ALLOC_LENT
        return 0;
    }
}

} // namespace

void *DfrHal_PhyBufGetVir(u32 size)
{
    std::lock_guard guard(regionLock);
    // Comparing with freeSize, and not adding to the cursor first, can't overflow. With 1000 bytes
    // free, a request for 600 leaves 400, and a second one for 600 gets NULL.
    if (!region.base || size > region.freeSize)
        return nullptr;
    u8 *taken = region.cursor;
    region.cursor += size;
    region.freeSize -= size;
    region.allocCnt++;
    return taken;
}

i32 DfrHal_PhyBufPutVir(const void *virAddr)
{
    std::lock_guard guard(regionLock);
    // Addresses outside the region are ignored, so they can't upset the count.
    if (virAddr >= region.base && virAddr < region.base + region.bufLen)
        region.allocCnt--;
    return 0;
}

i32 DfrHal_CreateImageYuvBuff(void **virAddr, u32 *phyAddr)
{
    if (!virAddr || !phyAddr) {
        LOG_ERROR("vir %p phy %p", virAddr, phyAddr);
        return -1;
    }
    if (i32 status = HAL_memAlloc("imgBm", phyAddr, virAddr, imageSize, dsp::largeDdr())) {
        LOG_ERROR("ret 0x%x", status);
        return -1;
    }
    return 0;
}

i32 DfrHal_PhyAllocBuf(SAL_FRAME_BUF *frame, const DFR_SIZE *size, u32 allocType)
{
    // The range check relies on DFR_ALLOC_LENT being the last allocation type.
    if (!frame || !size || allocType > DFR_ALLOC_LENT) {
        LOG_ERROR("Input pstBufPrm %p, pstVsize %p, allocType %u ", frame, size, allocType);
        return -1;
    }
    // Comes before the size check, so a buffer that is not wanted may have a size of 0; the frame
    // stays untouched.
    if (allocType == DFR_ALLOC_NONE)
        return 0;
    const auto [width, height] = *size;
    if (width == 0 || height == 0) {
        LOG_ERROR("Input size fdw %u or fdh %u  error ", width, height);
        return -1;
    }
    frame->width = width;
    frame->height = height;
    frame->dataFormat = SOC_FORMAT_NV12;
    // NV12 has a byte of brightness for each pixel and half as much colour: 1280 × 720 takes
    // 921600 + 460800 = 1382400 bytes.
    frame->bufLen = width * height * 3 / 2;
    if (takeMemory(*frame, allocType) != 0)
        return -1;
    dsp::layOutNv12(*frame, width, height, width);
    return 0;
}

DFR_MEM_REGION dsp::engineRegion()
{
    std::lock_guard guard(regionLock);
    return region;
}
