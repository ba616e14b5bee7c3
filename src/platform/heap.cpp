// The tagged heap: guard words around each block, a running total, and the allocation lists of runs
// with memory checking.
#include "platform/heap.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/heap_list.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "sal_mem");

namespace {

constexpr u32 liveMagic = 0x12345678;
constexpr u32 freedMagic = 0xFFFFFFFF;
constexpr u32 headSize = sizeof(SAL_MEM_HEAD);

// Blocks of SAL_memAlloc begin 4 bytes into their memory: behind the guard record the caller's
// address is then a multiple of 8, as 64-bit atomics need it.
constexpr u32 blockShift = 4;

std::atomic<u32> mallocLen;

/** The marker file asks for memory checking in one run only: it goes with the decision. */
bool takeMarker()
{
    constexpr char marker[] = "/home/config/dspdata/dspMemCheckFile";
    if (access(marker, F_OK) != 0)
        return false;
    remove(marker);
    return true;
}

void writeHead(u8 *address, const SAL_MEM_HEAD &head)
{
    memcpy(address, &head, headSize);
}

/** Writes the guard records of a new block and counts it; false when it could not be listed. */
bool enterBlock(u8 *raw, u32 allocSize, u8 *block, u32 size, const char *name)
{
    const SAL_MEM_HEAD head = {liveMagic, allocSize, raw};
    u8 *tail = raw + allocSize - headSize;
    writeHead(raw, head);
    writeHead(block - headSize, head);
    writeHead(tail, head);
    mallocLen += allocSize;
    return !dsp::keepsMemoryLists() ||
           SAL_memListAdd(reinterpret_cast<SAL_MEM_HEAD *>(raw),
                          reinterpret_cast<SAL_MEM_HEAD *>(tail), size, name) == 0;
}

void *SAL_memUAllocAlign(u64 size, const char *name)
{
    constexpr u32 align = 4;
    if (size == 0) {
        LOG_ERROR("size must > 0");
        return nullptr;
    }
    u64 allocSize = (size + 31) / align * align;
    void *memory =
        allocSize + blockShift <= UINT32_MAX ? calloc(1, allocSize + blockShift) : nullptr;
    if (!memory) {
        LOG_ERROR("alloc failed, size:%d, align:%d", static_cast<u32>(size), align);
        return nullptr;
    }
    u8 *raw = static_cast<u8 *>(memory) + blockShift;
    u8 *block = raw + headSize;
    if (!enterBlock(raw, allocSize, block, size, name))
        LOG_ERROR("SAL_memListAdd error");
    return block;
}

/** What the system allocator gave for a block; it gives multiples of 8 only. */
void *systemMemory(void *raw)
{
    bool isShifted = reinterpret_cast<uintptr_t>(raw) % 8 != 0;
    return static_cast<u8 *>(raw) - (isShifted ? blockShift : 0);
}

} // namespace

bool dsp::keepsMemoryLists()
{
    static const u32 memlistonflag = takeMarker() ? 1 : 2;
    return memlistonflag == 1;
}

void *SAL_memAlloc(u32 size, const char *name)
{
    return SAL_memUAllocAlign(size, name);
}

void *SAL_memCalloc(u32 size)
{
    return SAL_memAlloc(size, "Sal");
}

void *SAL_memAlign(u32 size, u32 align, const char *name)
{
    if (size == 0) {
        LOG_ERROR("size must > 0");
        return nullptr;
    }
    if (align == 0 || align % 4 != 0) {
        LOG_ERROR("invalid align:%d", align);
        return nullptr;
    }
    u64 allocSize = (size + u64{2} * align + 35) / align * align;
    void *memory = nullptr;
    if (allocSize > UINT32_MAX || posix_memalign(&memory, align, allocSize) != 0) {
        LOG_ERROR("alloc failed, size:%d, align:%d", size, align);
        return nullptr;
    }
    memset(memory, 0, allocSize);
    u8 *raw = static_cast<u8 *>(memory);
    // Room for two records: the block's start has one of its own.
    u8 *block = raw + (2 * headSize + align - 1) / align * align;
    if (!enterBlock(raw, allocSize, block, size, name))
        LOG_ERROR("SAL_memListAdd error");
    return block;
}

i32 SAL_allocMemFree(void *block)
{
    if (!block)
        return -1;
    SAL_MEM_HEAD *head = static_cast<SAL_MEM_HEAD *>(block) - 1;
    if (head->magic != liveMagic) {
        LOG_ERROR("invalid magic:0x%x", head->magic);
        return -1;
    }
    // Off the list first: a check that runs now would report the spoilt guard.
    if (dsp::keepsMemoryLists() && SAL_memListDel(head) != 0)
        LOG_ERROR("SAL_memListDel ERROR!!!");
    // Volatile, because the compiler drops a write to memory that is about to be released.
    static_cast<volatile u32 &>(head->magic) = freedMagic;
    mallocLen -= head->allocSize;
    free(systemMemory(head->raw));
    return 0;
}

u32 SAL_memTotalLen()
{
    return mallocLen;
}

u32 SAL_memPageSize()
{
    return sysconf(_SC_PAGESIZE);
}

u32 **SAL_memArray2D(u32 rows, u32 cols)
{
    u64 words = u64{rows} * cols + rows;
    u64 size = std::min<u64>(words, UINT32_MAX) * sizeof(u32);
    auto **table = static_cast<u32 **>(SAL_memUAllocAlign(size, "Sal"));
    if (!table)
        return nullptr;
    u32 *elements = reinterpret_cast<u32 *>(table + rows);
    for (u32 row = 0; row < rows; row++)
        table[row] = elements + row * cols;
    return table;
}

// The exported function, for calls that are not inlined.
void *SAL_memCpy(void *destination, const void *source, u32 length)
{
    return memcpy(destination, source, length);
}
