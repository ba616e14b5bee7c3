// Media memory for pictures that the host brings.
#include "encode/venc_hal.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP", "venc_hal");

SOC_VIDEO_FRAME dsp::describeNv12(u32 width, u32 height, u32 phyAddr)
{
    SOC_VIDEO_FRAME frame = {};
    frame.signature = SOC_FRAME_SIGNATURE;
    frame.pixelFormat = SOC_FORMAT_NV12;
    frame.width = width;
    frame.height = height;
    frame.timeUs = hd_gettime_us();
    frame.lineOffset[0] = frame.lineOffset[1] = width;
    frame.phyAddr[0] = phyAddr;
    frame.phyAddr[1] = phyAddr + width * height;
    return frame;
}

i32 Venc_halAllocFrameBuf(VENC_FRAME_BUF *buf)
{
    constexpr u32 encoderUser = 3;
    if (buf->isMade) {
        LOG_WARN("YUV  mem is inited , phy_addr = %d", buf->phyAddr);
        return 0;
    }
    HAL_BLK_MEM_PRM prm = {};
    prm.poolType = HAL_POOL_COMMON;
    prm.ddrId = HAL_DDR_FIRST;
    prm.blkSize = prm.mapSize = buf->size;
    prm.modId = encoderUser;
    HAL_BLK_MEM_INFO block = {};
    if (HAL_blkMemAlloc("Venc", &prm, &block) != 0) {
        LOG_ERROR("mod: %d, SysHal_blkMemAlloc failed !!!", encoderUser);
        return -1;
    }
    buf->phyAddr = block.phyAddr;
    buf->virAddr = block.virAddr;
    buf->isMade = 1;
    return 0;
}

// What an earlier, failed call has made stays and is used.
i32 Venc_halFusionAllocVencBuf(VENC_FUSION_BUF *fusion)
{
    u32 size = fusion->width * fusion->height * 3 / 2;
    if (!fusion->jpegBuf)
        fusion->jpegBuf = static_cast<u8 *>(SAL_memAlloc(size, "FusionBackBuf"));
    if (!fusion->decodeBuf)
        fusion->decodeBuf = static_cast<u8 *>(SAL_memAlloc(2 * size, "FusionNV12Buf"));
    if (!fusion->jpegBuf || !fusion->decodeBuf)
        return -1;
    void *fused = fusion->fusedBuf;
    if (!fused && hd_common_mem_alloc("fus", &fusion->fusedPhyAddr, &fused, size, 0) != 0) {
        LOG_ERROR("err:alloc size 0x%x, ddr %d", size, 0);
        return -1;
    }
    fusion->fusedBuf = static_cast<u8 *>(fused);
    fusion->input.size = size;
    if (Venc_halAllocFrameBuf(&fusion->input) != 0) {
        LOG_ERROR("Create Hal Mem Buff Failed !!!");
        return -1;
    }
    fusion->inputFrame = dsp::describeNv12(fusion->width, fusion->height, fusion->input.phyAddr);
    return 0;
}
