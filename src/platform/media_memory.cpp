// Takes media memory from the SoC's common pools and keeps book of who holds it. Called by every
// module that hands pictures or model data to the SoC's units.
#include "platform/media_memory.h"

#include <cstdlib>

#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_list.h"
#include "soc/memory.h"

LOG_SOURCE("DSP", "hal_mem");

namespace {

constexpr u32 allocTries = 3;

constexpr u32 socPoolCommon = 1;
constexpr u32 socPoolSecond = 26;

/** Shows on the console what the SoC's pools hold. */
void showPools()
{
    system("cat /proc/hdal/comm/info\n");
}

/** Gives back a block that can't be used, since this step has failed. */
i32 refuseBlock(u32 blk, const char *step)
{
    if (HAL_memFreeFd(blk) == 0)
        LOG_ERROR("%s fail, blk = 0x%x\r", step, blk);
    else
        LOG_ERROR("!!!");
    StackTrace();
    return -1;
}

} // namespace

i32 HAL_memAllocFd(const char *name, u32 ddrId, u32 poolType, u32 size)
{
    if (size < HAL_SMALLEST_BLOCK) {
        LOG_ERROR("mem size is a little = %d!", size);
        return -1;
    }
    if (poolType != HAL_POOL_COMMON && poolType != HAL_POOL_SECOND) {
        LOG_ERROR("POOL type is error!");
        return -1;
    }
    if (ddrId != HAL_DDR_FIRST && ddrId != HAL_DDR_SECOND) {
        LOG_ERROR("DDR ID is error!");
        return -1;
    }

    u32 blk = hd_common_mem_get_block(poolType == HAL_POOL_COMMON ? socPoolCommon : socPoolSecond,
                                      size, ddrId - HAL_DDR_FIRST);
    if (blk != SOC_NO_BLOCK && HAL_memGetListAdd(blk, size, name) != 0)
        LOG_ERROR("SAL_memListAdd error");
    return static_cast<i32>(blk);
}

i32 HAL_memFreeFd(u32 blk)
{
    if (HAL_memGetListDel(blk) != 0)
        LOG_ERROR("SAL_memListDel error");
    return hd_common_mem_release_block(blk);
}

u32 HAL_memFdToPhyAddr(u32 blk)
{
    return hd_common_mem_blk2pa(blk);
}

i32 HAL_blkMemAlloc(const char *name, const HAL_BLK_MEM_PRM *prm, HAL_BLK_MEM_INFO *info)
{
    if (!prm || !info || prm->blkSize == 0) {
        LOG_ERROR("!!!");
        return -1;
    }
    if (glogLevel >= LOG_LEVEL_INFO) // a serial console needs longer for it than all else here
        StackTrace();

    i32 handle = HAL_memAllocFd(name, prm->ddrId, prm->poolType, prm->blkSize);
    if (handle == -1) {
        LOG_ERROR("ddrId:%d, get block fail 0x%x,poolType:%d,blkSize:%d\r", prm->ddrId, handle,
                  prm->poolType, prm->blkSize);
        StackTrace();
        showPools();
        system("dmesg\n");
        return -1;
    }

    u32 blk = static_cast<u32>(handle);
    u32 phyAddr = HAL_memFdToPhyAddr(blk);
    if (phyAddr == 0)
        return refuseBlock(blk, "blk2pa");
    void *virAddr = nullptr;
    if (prm->mapSize != 0) {
        virAddr = HAL_memMmap(0, phyAddr, prm->mapSize);
        if (!virAddr)
            return refuseBlock(blk, "map");
    }
    info->blk = blk;
    info->phyAddr = phyAddr;
    info->virAddr = static_cast<u8 *>(virAddr);
    info->mapSize = prm->mapSize;
    info->modId = prm->modId;
    return 0;
}

i32 HAL_blkMemFree(const HAL_BLK_MEM_INFO *info)
{
    if (!info) {
        LOG_ERROR("!!!");
        return -1;
    }
    if (info->mapSize != 0 && HAL_memUmap(info->virAddr, info->mapSize) != 0) {
        LOG_ERROR("unmap fail, blk = 0x%x\r", info->blk);
        return -1;
    }
    if (HAL_memFreeFd(info->blk) != 0) {
        LOG_ERROR("!!!");
        return -1;
    }
    return 0;
}

i32 HAL_memAlloc(const char *name, u32 *pPhyAddr, void **pVirAddr, u32 size, u32 ddr)
{
    if (size == 0) {
        LOG_ERROR("size must > 0");
        return -1;
    }
    if (!name) {
        LOG_ERROR("name = NULL");
        return -1;
    }

    u32 phyAddr = 0;
    void *virAddr = nullptr;
    i32 result = -1;
    for (u32 tries = 0; tries < allocTries && result != 0; tries++)
        result = hd_common_mem_alloc(name, &phyAddr, &virAddr, size, ddr);
    if (result != 0) {
        LOG_ERROR("err:hd_common_mem_alloc size 0x%x, ddr %u, ret=%d \r", size, ddr + 1, result);
        showPools();
        LOG_WARN("alloc times: %d", allocTries);
        return -1;
    }
    *pPhyAddr = phyAddr;
    *pVirAddr = virAddr;
    u32 key = reinterpret_cast<u32>(virAddr);
    if (dsp::keepsMemoryLists() && HAL_memListAdd(&key, size, name) != 0)
        LOG_ERROR("SAL_memListAdd ERROR!!!");
    return 0;
}

i32 HAL_memFree(u32 phyAddr, void *virAddr)
{
    if (phyAddr == 0) {
        LOG_ERROR("phyAddr = NULL");
        return -1;
    }
    if (!virAddr) {
        LOG_ERROR("virAddr = NULL");
        return -1;
    }
    if (dsp::keepsMemoryLists() && HAL_memListDel(reinterpret_cast<u32>(virAddr)) != 0)
        LOG_ERROR("SAL_memListDel ERROR!!!");
    i32 result = hd_common_mem_free(phyAddr, virAddr);
    if (result != 0) {
        LOG_ERROR("hd_common_mem_free fail, ret=%d\r", result);
        return -1;
    }
    return 0;
}

void *HAL_memMmap(u32 type, u32 phyAddr, u32 size)
{
    if (phyAddr == 0) {
        LOG_ERROR("pPtr is NULL!");
        return nullptr;
    }
    if (type > 1) {
        LOG_ERROR("type is error!");
        return nullptr;
    }
    return hd_common_mem_mmap(type, phyAddr, size);
}

i32 HAL_memUmap(void *virAddr, u32 size)
{
    if (!virAddr)
        return -1;
    i32 result = hd_common_mem_munmap(virAddr, size);
    if (result != 0) {
        LOG_ERROR("hd_common_mem_munmap(%d) !!\r", result);
        return -1;
    }
    return 0;
}

i32 HAL_memFlushCache(void *addr, u32 size)
{
    if (!addr || size == 0) {
        LOG_ERROR("pPtr is NULL || size %d !", size);
        return -1;
    }
    i32 result = hd_common_mem_flush_cache(addr, size);
    if (result != 0) {
        LOG_ERROR("flush_cache error ret %d !", result);
        dsp::reportMemoryError();
        return -1;
    }
    return 0;
}
