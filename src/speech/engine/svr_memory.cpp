#include "speech/engine/svr_memory.h"

#include <cstdio>
#include <cstring>

#include "platform/align.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_lasr.h"

LOG_SOURCE("DSP", "svr_hal");

namespace {

constexpr u32 alignment = 32;

constexpr u32 MB = 1024 * 1024;
constexpr u32 keywordSize = 40 * MB;
constexpr u32 sentenceSize = 95 * MB;
constexpr u32 voiceSize = 62 * MB;

enum Space : u32 { FEATURES = 0, WHOLE_BLOCK = 7 };

struct Block {
    u32 phyAddr;
    u8 *virAddr; // NULL: there is none
    u32 size;
    u32 featureOffset;
};
Block block;

} // namespace

i32 NT_SVR_InitMem(u32 size, u32 isSecondDdr, SVR_MEM_MANAGER *manager)
{
    if (!manager) {
        LOG_ERROR("mem_man INPUT ERR!!");
        return -1;
    }
    if (block.virAddr) {
        LOG_ERROR("the block is there");
        return -1;
    }
    const u32 ddr = isSecondDdr != 0;
    Block taken = {0, nullptr, dsp::alignUp(size, alignment), manager->featureOffset};
    void *virAddr = nullptr;
    if (HAL_memAlloc("SVR", &taken.phyAddr, &virAddr, taken.size, ddr) != 0) {
        LOG_ERROR("HAL_memAlloc is error!!!watsize:%d!", taken.size);
        return -1;
    }
    if (SAL_mutexCreate(SAL_MUTEX_NORMAL, &manager->mutex) != 0) {
        HAL_memFree(taken.phyAddr, virAddr);
        return -1;
    }
    taken.virAddr = static_cast<u8 *>(virAddr);
    block = taken;
    LOG_WARN("[ddr %u]MEM_INIT pa %x, va %x", ddr, svr_getPa(), svr_getVa());
    return 0;
}

i32 NT_SVR_UninitMem()
{
    if (!block.virAddr)
        return 0;
    if (i32 status = HAL_memFree(block.phyAddr, block.virAddr)) {
        printf("err:release blk fail %d\r\n", status);
        return status;
    }
    block = {};
    return 0;
}

i32 svr_MemPoolSystemMallocCallback(void *, const SOC_MEMORY_TABLE *table,
                                    SOC_MEMORY_BUFFER *buffer)
{
    if (!table || !buffer) {
        LOG_ERROR("stMemBuffer is null\r");
        return NT_MEM_NO_RECORD;
    }
    if (table->space != FEATURES && table->space != WHOLE_BLOCK)
        return NT_MEM_WRONG_SPACE;
    const u32 offset = table->space == FEATURES ? block.featureOffset : 0;
    if (!block.virAddr || offset > block.size || table->size > block.size - offset)
        return -1;
    buffer->virAddr = block.virAddr + offset;
    if (table->space == FEATURES) { // only the processor uses it
        memset(buffer->virAddr, 0, table->size);
        buffer->phyAddr = reinterpret_cast<u32>(buffer->virAddr);
    } else {
        buffer->phyAddr = block.phyAddr;
    }
    return 0;
}

i32 svr_MemPoolSystemFreeCallback(void *, const SOC_MEMORY_TABLE *, SOC_MEMORY_BUFFER *buffer)
{
    if (!buffer || !buffer->virAddr) {
        LOG_ERROR("MemPoolSystemFree input pMemPool = NULL, sts = %x", NT_MEM_NO_RECORD);
        return NT_MEM_NO_RECORD;
    }
    return buffer->space == FEATURES || buffer->space == WHOLE_BLOCK ? 0 : NT_MEM_WRONG_SPACE;
}

u32 svr_getVa()
{
    return reinterpret_cast<u32>(block.virAddr);
}

u32 svr_getPa()
{
    return block.phyAddr;
}

u32 svr_getOffset()
{
    return svr_getVa() - svr_getPa();
}

u32 Svr_GetFeatureSize()
{
    u32 size = 0;
    if (Audio_kwsCheckSupport())
        size += keywordSize;
    if (Audio_lasrCheckSupport())
        size += sentenceSize;
    if (Audio_DvprCheckSupport())
        size += voiceSize;
    LOG_INFO("Svr_GetFeatureSize %d", size);
    return size;
}

u32 Svr_GetMallocSize()
{
    constexpr u32 mallocSize = 0x10000;
    return Audio_kwsCheckSupport() || Audio_lasrCheckSupport() || Audio_DvprCheckSupport()
               ? mallocSize
               : 0;
}
