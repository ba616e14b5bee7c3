// The address space of the SoC's memory, and the one allocator behind blocks, named allocations
// and the units' buffers. Used by blocks and mapping.
#pragma once

#include "dsp/types.h"

namespace board {

/** Takes whole pages; the physical address, or 0 when memory is full. */
u32 takeMemory(u64 size);
void giveMemory(u32 phyAddr);

/** Clears live memory without touching its pages. */
void clearMemory(u32 phyAddr);

/** Lays a memory file over live memory, which keeps its content; the descriptor, or -1. */
int shareMemory(u32 phyAddr, u32 size);

/** The size of the live memory that starts at this address, 0 when none does. */
u32 memorySize(u32 phyAddr);

/** The address of a physical address's byte, live or not. */
u8 *addressOf(u32 phyAddr);

} // namespace board
