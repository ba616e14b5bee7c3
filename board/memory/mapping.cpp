// Mappings of media memory into the process, and named allocations.
#include <cstring>
#include <map>
#include <mutex>
#include <set>

#include "board/device/calls.h"
#include "board/memory/arena.h"
#include "board/memory/blocks.h"
#include "board/memory/control.h"
#include "soc/memory.h"

namespace board {
namespace {

constexpr u32 queryPhyAddr = 2;

struct Mappings {
    std::mutex lock;
    std::map<const void *, u32> open; // address to the number of its mappings
    std::set<u32> allocations;        // physical addresses
};

// Made with new and not deleted, so no destructor takes it away at the end of the process while
// other threads may still map or unmap.
Mappings &mappings = *new Mappings;

} // namespace

MemoryUse memoryUse()
{
    std::lock_guard guard(mappings.lock);
    MemoryUse use = {countBlocks(false), countBlocks(true), u32(mappings.allocations.size()), 0};
    // Adds up the counts, not the addresses: one address mapped twice and another mapped once make
    // 3.
    for (auto [address, count] : mappings.open)
        use.mappings += count;
    return use;
}

} // namespace board

using namespace board;

void *hd_common_mem_mmap(u32 type, u32 phyAddr, u32 size)
{
    // countCall stands first in the condition, so a call with a bad type or a size of 0 is counted
    // too.
    if (countCall("hd_common_mem_mmap") || type > 1 || size == 0)
        return nullptr;
    void *address = memoryAt(phyAddr, size);
    if (address) {
        std::lock_guard guard(mappings.lock);
        mappings.open[address]++;
    }
    return address;
}

i32 hd_common_mem_munmap(void *address, u32)
{
    // The size is not looked at: a frame may have been described anew since it was mapped.
    if (auto refused = countCall("hd_common_mem_munmap"))
        return *refused;
    std::lock_guard guard(mappings.lock);
    auto found = mappings.open.find(address);
    if (found == mappings.open.end())
        return -1;
    // The entry goes with its last mapping. An address mapped twice can be unmapped twice with 0;
    // a third call finds no entry and gets -1.
    if (--found->second == 0)
        mappings.open.erase(found);
    return 0;
}

i32 hd_common_mem_flush_cache(void *, u32)
{
    return countCall("hd_common_mem_flush_cache").value_or(0);
}

i32 hd_common_mem_alloc(const char *name, u32 *phyAddr, void **address, u32 size, u32 ddr)
{
    const u32 request[] = {size, ddr};
    if (auto refused = noteCall("hd_common_mem_alloc", request))
        return *refused;
    // Without a name no memory is taken, so this failure has nothing to give back.
    u32 place = name ? takeMemory(size) : 0;
    if (place == 0)
        return -1;
    clearMemory(place);
    *phyAddr = place;
    *address = addressOf(place);
    std::lock_guard guard(mappings.lock);
    mappings.allocations.insert(place);
    return 0;
}

i32 hd_common_mem_free(u32 phyAddr, void *address)
{
    if (auto refused = noteCall("hd_common_mem_free", phyAddr))
        return *refused;
    std::lock_guard guard(mappings.lock);
    // The address is compared first, so a wrong one leaves the allocation registered. The erase is
    // also the check: a second free of the same place finds nothing and returns before giveMemory.
    if (address != addressOf(phyAddr) || mappings.allocations.erase(phyAddr) == 0)
        return -1;
    giveMemory(phyAddr);
    return 0;
}

i32 hd_common_mem_get(u32 query, u32 record[3])
{
    if (auto refused = countCall("hd_common_mem_get"))
        return *refused;
    // record[0] holds the address asked about, record[1] takes the answer. Another query, or a
    // physical address of 0, ends in -1 with the record unchanged.
    u32 phyAddr = query == queryPhyAddr ? phyAddrOf(reinterpret_cast<void *>(record[0])) : 0;
    if (phyAddr == 0)
        return -1;
    record[1] = phyAddr;
    return 0;
}
