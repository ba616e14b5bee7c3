// One reservation: its lower half is never accessible and lends its addresses as physical ones, so
// that a physical address used as a pointer faults at once; the upper half is the memory.
#include "board/memory/arena.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>

#include "board/memory/blocks.h"
#include "platform/align.h"

namespace board {
namespace {

constexpr u32 half = 0x20000000;
constexpr u32 pageSize = 4096;

// Above 0xC0000000 the address sanitizer could not follow.
void *const wishedPlace = reinterpret_cast<void *>(0x60000000);

constexpr u32 roundToPages(u32 size)
{
    return dsp::alignUp(size, pageSize);
}

void mapFreshPages(u32 phyAddr, u32 size)
{
    void *place = reinterpret_cast<void *>(phyAddr + half);
    if (mmap(place, size, PROT_READ | PROT_WRITE,
             MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0) != place) {
        perror("board: memory");
        abort();
    }
}

struct Arena {
    u32 start; // physical
    std::mutex lock;
    std::map<u32, u32> live; // physical address to size

    Arena()
    {
        void *place = mmap(wishedPlace, size_t(half) * 2, PROT_NONE,
                           MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (place == MAP_FAILED) {
            perror("board: no room for the SoC's memory");
            abort();
        }
        start = u32(place);
        mapFreshPages(start, half);
#ifdef __SANITIZE_ADDRESS__
        // When low places run out, the emulator would go on at the end of the address space. The
        // sanitizer also looks at the byte behind a block, so none may end at the limit.
        constexpr u32 end = 0xC0000000 - pageSize, spaceEnd = 0xFFFF0000;
        mmap(reinterpret_cast<void *>(end), spaceEnd - end, PROT_NONE,
             MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE, -1, 0);
#endif
    }

    /** The live memory that holds all bytes of a range, or the end. */
    std::map<u32, u32>::iterator find(u32 phyAddr, u64 size)
    {
        auto found = live.upper_bound(phyAddr);
        if (found == live.begin())
            return live.end();
        --found;
        return u64(phyAddr - found->first) + size <= found->second ? found : live.end();
    }
};

// Threads outlive main: the arena is never given back.
Arena &arena()
{
    static Arena &arena = *new Arena;
    return arena;
}

} // namespace

u32 takeMemory(u64 size)
{
    if (size == 0 || size > half)
        return 0;
    std::lock_guard guard(arena().lock);
    u32 place = arena().start;
    for (auto [start, length] : arena().live) {
        if (start - place >= size)
            break;
        place = start + roundToPages(length);
    }
    if (arena().start + half - place < size)
        return 0;
    arena().live[place] = size;
    return place;
}

void giveMemory(u32 phyAddr)
{
    std::lock_guard guard(arena().lock);
    arena().live.erase(phyAddr);
}

void clearMemory(u32 phyAddr)
{
    mapFreshPages(phyAddr, roundToPages(memorySize(phyAddr)));
}

int shareMemory(u32 phyAddr, u32 size)
{
    u8 *bytes = memoryAt(phyAddr, size);
    if (!bytes || phyAddr % pageSize != 0)
        return -1;
    int file = memfd_create("board", MFD_CLOEXEC);
    if (file < 0 || ftruncate(file, roundToPages(size)) != 0 ||
        write(file, bytes, size) != ssize_t(size) ||
        mmap(bytes, roundToPages(size), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, file, 0) !=
            bytes) {
        perror("board: memory file");
        close(file);
        return -1;
    }
    return file;
}

u32 memorySize(u32 phyAddr)
{
    std::lock_guard guard(arena().lock);
    auto found = arena().live.find(phyAddr);
    return found == arena().live.end() ? 0 : found->second;
}

u8 *addressOf(u32 phyAddr)
{
    return reinterpret_cast<u8 *>(phyAddr + half);
}

u8 *memoryAt(u32 phyAddr, u64 size)
{
    std::lock_guard guard(arena().lock);
    return arena().find(phyAddr, size) == arena().live.end() ? nullptr : addressOf(phyAddr);
}

u32 phyAddrOf(const void *address)
{
    u32 phyAddr = u32(address) - half;
    return memoryAt(phyAddr, 1) ? phyAddr : 0;
}

} // namespace board
