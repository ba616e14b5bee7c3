// Media memory as the simulated units use it: bytes by physical address, blocks with a count.
#pragma once

#include "dsp/types.h"

namespace board {

/** The bytes at a physical address; nullptr unless all lie in one live block or allocation. */
u8 *memoryAt(u32 phyAddr, u64 size);

/** The physical address of a byte in live memory, else 0. */
u32 phyAddrOf(const void *address);

/** Takes a block for a unit, outside the quotas, with one reference; 0 when memory is full. */
u32 makeBlock(u64 size);

/** Adds a reference to a block; false for 0 and for the handle of a block that is gone. */
bool holdBlock(u32 block);

/** Takes a reference back, and frees the block with its last one. */
bool dropBlock(u32 block);

u32 blockPhyAddr(u32 block); // 0 when it is gone
u32 blockSize(u32 block);    // 0 when it is gone

/** How many live blocks the units have made, or the library has asked for. */
u32 countBlocks(bool ofUnits);

} // namespace board
