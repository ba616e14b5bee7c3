// Blocks of media memory, counted by reference, and the quotas of the common pools.
#include "board/memory/blocks.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <vector>

#include "board/device/calls.h"
#include "board/memory/arena.h"
#include "soc/memory.h"

namespace board {
namespace {

// A handle is a slot and the generation that it has reached: never 0, never negative.
constexpr u32 slotBits = 12;
// A handle's low 12 bits are the slot, so at most 4096 blocks can be live at once.
constexpr u32 slotCount = 1 << slotBits;
// 19 bits are left, so this is 524287. With slot 4095 it gives the handle 0x7FFFFFFF, the largest
// that is still positive as a signed word.
constexpr u32 lastGeneration = (1 << (31 - slotBits)) - 1;

constexpr u32 poolTypes[] = {1, 100};

struct Pool {
    u32 ddr;
    u32 type;
    u32 blockSize;
    // A quota only: no memory is set aside for it, so taking a block can fail while this is above
    // 0.
    u32 freeBlocks;
};

struct Slot {
    // Starting at 1 keeps the first handle of slot 0 at 4096, as 0 means failure.
    u32 generation = 1;
    u32 references = 0;
    u32 phyAddr = 0;
    // Points into `pools`, so it must be reset before that vector changes.
    Pool *pool = nullptr; // whose quota the block fills
    bool isUnits = false;
};

struct Blocks {
    std::mutex lock;
    std::vector<Slot> slots;
    std::deque<u32> freeSlots; // the longest free one is used first
    std::vector<Pool> pools;

    Slot *find(u32 block)
    {
        // Handle 8195 is slot 3 in generation 2. Once that block is freed the slot is in
        // generation 3, and the old handle finds nothing.
        u32 index = block % slotCount;
        if (index >= slots.size())
            return nullptr;
        Slot &slot = slots[index];
        return slot.references && slot.generation == block >> slotBits ? &slot : nullptr;
    }

    u32 make(u64 size, Pool *pool, bool isUnits)
    {
        if (freeSlots.empty()) {
            if (slots.size() == slotCount)
                return 0;
            freeSlots.push_back(slots.size());
            slots.emplace_back();
        }
        // Memory comes before the slot leaves the queue: when memory is full, the slot is still
        // free and nothing has to be undone.
        u32 phyAddr = takeMemory(size);
        if (phyAddr == 0)
            return 0;
        u32 index = freeSlots.front();
        freeSlots.pop_front();
        Slot &slot = slots[index];
        slot.references = 1;
        slot.phyAddr = phyAddr;
        slot.pool = pool;
        slot.isUnits = isUnits;
        if (pool)
            pool->freeBlocks--;
        return slot.generation << slotBits | index;
    }

    void free(Slot &slot)
    {
        giveMemory(slot.phyAddr);
        if (slot.pool)
            slot.pool->freeBlocks++;
        // The new generation makes the old handles stale. After the last one it goes on at 1,
        // because 0 would give slot 0 the handle 0.
        slot.generation = slot.generation == lastGeneration ? 1 : slot.generation + 1;
        freeSlots.push_back(&slot - slots.data());
    }

    /** Takes a block for the library by the rules of the pools. */
    u32 makeFromPool(u32 type, u32 size, u32 ddr)
    {
        auto fits = [&](const Pool &pool) { return pool.type == type && pool.blockSize >= size; };
        auto isNear = [&](const Pool &pool) { return fits(pool) && pool.ddr == ddr; };
        // Free blocks don't count here: if a pool on the wished ddr fits but is used up, the
        // request fails and does not move to another ddr.
        bool anyNear = std::ranges::any_of(pools, isNear);
        if (!anyNear && std::ranges::none_of(pools, fits))
            return make(size, nullptr, false);

        // With free pools of 1000 and 4000 bytes, a request for 800 takes the 1000 and gets all of
        // it, so `blockSize` then answers 1000. Once that pool is empty, the 4000 serves.
        Pool *smallest = nullptr;
        for (Pool &pool : pools)
            if ((anyNear ? isNear(pool) : fits(pool)) && pool.freeBlocks > 0 &&
                (!smallest || pool.blockSize < smallest->blockSize))
                smallest = &pool;
        return smallest ? make(smallest->blockSize, smallest, false) : 0;
    }
};

Blocks &blocks = *new Blocks;

} // namespace

u32 makeBlock(u64 size)
{
    std::lock_guard guard(blocks.lock);
    return blocks.make(size, nullptr, true);
}

bool holdBlock(u32 block)
{
    std::lock_guard guard(blocks.lock);
    Slot *slot = blocks.find(block);
    if (!slot)
        return false;
    slot->references++;
    return true;
}

bool dropBlock(u32 block)
{
    std::lock_guard guard(blocks.lock);
    Slot *slot = blocks.find(block);
    if (!slot)
        return false;
    if (--slot->references == 0)
        blocks.free(*slot);
    return true;
}

u32 blockPhyAddr(u32 block)
{
    std::lock_guard guard(blocks.lock);
    Slot *slot = blocks.find(block);
    return slot ? slot->phyAddr : 0;
}

u32 blockSize(u32 block)
{
    // A stale handle gives address 0, where no memory starts, so the size is 0 too.
    return memorySize(blockPhyAddr(block));
}

u32 countBlocks(bool ofUnits)
{
    std::lock_guard guard(blocks.lock);
    return std::ranges::count_if(
        blocks.slots, [=](const Slot &slot) { return slot.references && slot.isUnits == ofUnits; });
}

} // namespace board

using namespace board;

i32 hd_common_mem_init(const SOC_POOL plan[SOC_POOL_COUNT])
{
    using Plan = SOC_POOL[SOC_POOL_COUNT];
    if (auto refused = noteCall("hd_common_mem_init", *reinterpret_cast<const Plan *>(plan)))
        return *refused;
    std::lock_guard guard(blocks.lock);
    for (Slot &slot : blocks.slots)
        slot.pool = nullptr; // blocks in use stay, and count against none of the new quotas
    // The slots have let go of their pools above, under the same lock, so neither this nor a
    // growing vector leaves a pointer to a pool that is gone.
    blocks.pools.clear();
    for (const SOC_POOL &pool : std::span(plan, SOC_POOL_COUNT))
        if (pool.blockCount)
            blocks.pools.push_back({pool.ddr, pool.type, pool.blockSize, pool.blockCount});
    return 0;
}

u32 hd_common_mem_get_block(u32 poolType, u32 size, u32 ddr)
{
    const u32 request[] = {poolType, size, ddr};
    if (noteCall("hd_common_mem_get_block", request) || !std::ranges::count(poolTypes, poolType))
        return SOC_NO_BLOCK;
    std::lock_guard guard(blocks.lock);
    u32 block = blocks.makeFromPool(poolType, size, ddr);
    return block ? block : SOC_NO_BLOCK;
}

i32 hd_common_mem_release_block(u32 block)
{
    if (auto refused = noteCall("hd_common_mem_release_block", block))
        return *refused;
    return dropBlock(block) ? 0 : -1;
}

u32 hd_common_mem_blk2pa(u32 block)
{
    return countCall("hd_common_mem_blk2pa") ? 0 : blockPhyAddr(block);
}
