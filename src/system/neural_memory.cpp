// Memory of the neural engine. The framework calls the two callbacks on its own threads.
#include "system/neural_memory.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "platform/align.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/memory.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "nt_mem");

namespace {

constexpr i32 invalidArgument = -21;
constexpr u32 areaAlignment = 32;
constexpr u32 queryPhyAddr = 2;

constexpr u32 MB = 1024 * 1024;
constexpr u32 faceReserve = 90 * MB;
constexpr u32 faceReserveSecondDdr = 107 * MB;
constexpr u32 codeReserve = 40 * MB; // for reading ID cards
constexpr u32 generalReserve = 5 * MB;

// The areas of the face engine and of all others; the offset leads from physical to virtual.
u32 g_pa_dfr, g_addr_offset_dfr, g_blk_dfr;
u32 g_pa_eng, g_addr_offset_eng, g_blk_eng;
void *g_va_dfr, *g_va_eng;

struct EngineArea {
    u32 &pa;
    void *&va;
    u32 &addrOffset;
    u32 &blk;
    const char *name;
    const char *title;
};
const EngineArea areas[] = {
    {g_pa_dfr, g_va_dfr, g_addr_offset_dfr, g_blk_dfr, "dfr", "DFR"},
    {g_pa_eng, g_va_eng, g_addr_offset_eng, g_blk_eng, "eng", "ENG"},
};

/** What the framework holds through the callbacks; only printed. */
std::atomic<u64> mAllocTotal = 0;

/** What the engine itself needs at the start of the face area. */
u32 faceAreaReserve(bool isSecondDdr)
{
    u32 reserve = 0;
    if (dsp::reservesFaceMemory())
        reserve = isSecondDdr ? faceReserveSecondDdr : faceReserve;
    if (dsp::readsCodesByEngine())
        reserve += codeReserve;
    return reserve;
}

bool isServedSpace(u32 space)
{
    return space == 0 || space == 7;
}

} // namespace

u32 NT_MEM_GetPhyAddr(const void *virAddr)
{
    u32 record[3] = {u32(virAddr), 0, 0};
    if (hd_common_mem_get(queryPhyAddr, record) != 0) {
        printf("va2pa failed\n");
        return 0;
    }
    return record[1];
}

i32 NT_MEM_InitMem(const NT_MEM_REQUEST *pReq, const void *pDdr, NT_MEM_RESULT *pOut)
{
    if (!pReq || !pOut)
        return invalidArgument;
    *pOut = {};
    SAL_mutexCreate(SAL_MUTEX_NORMAL, &pOut->mutex);
    if (pReq->type >= std::size(areas))
        return 0;

    const EngineArea &area = areas[pReq->type];
    bool isFace = pReq->type == NT_MEM_AREA_FACE;
    u32 ddr = pDdr ? 1 : 0;
    u32 size = dsp::alignUp(pReq->size, areaAlignment);
    u32 reserve = isFace ? faceAreaReserve(pDdr) : generalReserve;
    if (size <= reserve) {
        LOG_ERROR("%s area of %u bytes is too small, %u are kept back", area.name, size, reserve);
        return -1;
    }
    if (i32 status = HAL_memAlloc("Dfr", &area.pa, &area.va, size, ddr)) {
        if (isFace)
            LOG_ERROR("err:sts %d alloc dfr size %d, ddr %d\r", status, size, ddr + 1);
        else
            printf("err:sts %d alloc dfr size %d, ddr %d\r\n", status, size, ddr + 1);
        return -1;
    }
    u32 va = u32(area.va);
    LOG_INFO("[ddr %u]%s_MEM_INIT pa %x, va %x", ddr + 1, area.title, area.pa, va);
    LOG_INFO("%s pa/va: 0x%x, 0x%0x", area.name, area.pa, va);
    area.addrOffset = va - area.pa;
    area.blk = 0;
    u32 start = dsp::alignUp(va, areaAlignment) + reserve;
    pOut->address = pOut->sameAddress = reinterpret_cast<u8 *>(start);
    pOut->size = pOut->sameSize = size - reserve;
    return 0;
}

i32 NT_MEM_UninitMem(u32 type)
{
    if (type >= std::size(areas))
        return 0;
    const EngineArea &area = areas[type];
    if (i32 result = HAL_memFree(area.pa, area.va)) {
        LOG_ERROR("err:release %s blk fail %d\r", area.name, result);
        return result;
    }
    area.pa = area.addrOffset = area.blk = 0;
    area.va = nullptr;
    return 0;
}

i32 MemPoolSystemMallocCallback(void *, const SOC_MEMORY_TABLE *table, SOC_MEMORY_BUFFER *buffer)
{
    if (!table || !buffer)
        return NT_MEM_NO_RECORD;
    if (!isServedSpace(table->space)) {
        printf("MemPoolSystemMallocCallback nMemSpace:%d total-mem %lld\n", table->space,
               mAllocTotal.load());
        return NT_MEM_WRONG_SPACE;
    }
    u32 phyAddr = 0;
    void *virAddr = nullptr;
    u32 ddr = dsp::engineUsesSecondChip() ? 1 : 0;
    if (table->size > UINT32_MAX ||
        hd_common_mem_alloc("engbuf", &phyAddr, &virAddr, table->size, ddr) != 0) {
        printf("hd_common_mem_alloc failed!");
        return -1;
    }
    memset(virAddr, 0, table->size);
    buffer->virAddr = virAddr;
    buffer->phyAddr = phyAddr;
    mAllocTotal += table->size;
    printf("nMemSpace %d lBufSize %lld, va %x total-mem %lld\n", table->space, table->size,
           u32(virAddr), mAllocTotal.load());
    return 0;
}

i32 MemPoolSystemFreeCallback(void *, const SOC_MEMORY_TABLE *table, SOC_MEMORY_BUFFER *buffer)
{
    if (!table || !buffer) {
        printf("MemPoolSystemFree input  %p %p \n", table, buffer);
        return NT_MEM_NO_RECORD;
    }
    if (!buffer->virAddr) {
        printf("MemPoolSystemFree input pMemPool = NULL, sts = %x", NT_MEM_NO_RECORD);
        return NT_MEM_NO_RECORD;
    }
    if (!isServedSpace(buffer->space)) {
        printf("MemPoolSystemFreeCallback err nSpace:%d %lld total-mem %lld\n", buffer->space,
               table->size, mAllocTotal.load());
        return NT_MEM_WRONG_SPACE;
    }
    if (hd_common_mem_free(NT_MEM_GetPhyAddr(buffer->virAddr), buffer->virAddr) != 0) {
        printf("hd_common_mem_free failed!");
        return -1;
    }
    mAllocTotal -= table->size;
    printf("MemPoolSystemFreeCallback nSpace %d %lld total-mem %lld\n", buffer->space, table->size,
           mAllocTotal.load());
    return 0;
}

void debug_dumpmem(const void *addr, u32 len)
{
    constexpr u32 lineBytes = 16;
    auto *line = reinterpret_cast<const u8 *>(dsp::alignDown(u32(addr), sizeof(u32)));
    LOG_INFO("dump addr=%08x length=%08x to console:\r", u32(line), len);
    for (u32 shown = 0; shown < len; shown += lineBytes, line += lineBytes) {
        u32 words[lineBytes / sizeof(u32)];
        char letters[lineBytes + 1] = "";
        memcpy(words, line, lineBytes);
        std::transform(line, line + lineBytes, letters,
                       [](u8 byte) { return byte >= 0x20 && byte <= 0x7F ? byte : '.'; });
        LOG_INFO("%08X : %08X %08X %08X %08X  %s\r", u32(line), words[0], words[1], words[2],
                 words[3], letters);
    }
    printf("\r\n\r\n");
}

i32 NT_CNN_IPC_LINUX_Call()
{
    return 1;
}
