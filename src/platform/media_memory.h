// Memory that the SoC's units reach by physical address: blocks of the common pools, named
// allocations, mappings.
#pragma once

#include "dsp/types.h"

constexpr u32 HAL_POOL_COMMON = 100;
constexpr u32 HAL_POOL_SECOND = 101;
constexpr u32 HAL_DDR_FIRST = 200;
constexpr u32 HAL_DDR_SECOND = 201;
constexpr u32 HAL_SMALLEST_BLOCK = 4096; // bytes

struct HAL_BLK_MEM_PRM {
    u32 poolType;
    u32 ddrId;
    u32 blkSize;
    u32 mapSize; // 0 maps nothing
    u32 modId;
    u32 reserved[8];
};
static_assert(sizeof(HAL_BLK_MEM_PRM) == 52);

struct HAL_BLK_MEM_INFO {
    u32 blk;
    u32 phyAddr;
    u8 *virAddr;
    u32 mapSize;
    u32 modId;
    u32 reserved[8];
};
static_assert(sizeof(HAL_BLK_MEM_INFO) == 52);

extern "C" {
i32 HAL_memAllocFd(const char *name, u32 ddrId, u32 poolType, u32 size);
i32 HAL_memFreeFd(u32 blk);
u32 HAL_memFdToPhyAddr(u32 blk);
i32 HAL_blkMemAlloc(const char *name, const HAL_BLK_MEM_PRM *prm, HAL_BLK_MEM_INFO *info);
i32 HAL_blkMemFree(const HAL_BLK_MEM_INFO *info);
i32 HAL_memAlloc(const char *name, u32 *phyAddr, void **virAddr, u32 size, u32 ddr);
i32 HAL_memFree(u32 phyAddr, void *virAddr);
void *HAL_memMmap(u32 type, u32 phyAddr, u32 size);
i32 HAL_memUmap(void *virAddr, u32 size);
i32 HAL_memFlushCache(void *addr, u32 size);
}

namespace dsp {

/** Tells the host that only a restart helps the SoC; entry/links.cpp passes it on. */
void reportMemoryError();

} // namespace dsp
