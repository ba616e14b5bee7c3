// What tests do with media memory and the clocks.
#pragma once

#include "dsp/types.h"

namespace board {

/** What is live in media memory: equal numbers before and after a piece of work show no leak. */
struct MemoryUse {
    u32 blocks;      // asked for by the library
    u32 unitBlocks;  // pictures and buffers of the simulated units
    u32 allocations; // named ones
    u32 mappings;

    bool operator==(const MemoryUse &) const = default;
};
MemoryUse memoryUse();

/** Puts both clocks and `times` forward; waits that this ends return at once. */
void advanceClock(u32 milliseconds);

/** Sets what `times` answers now; it goes on from there. */
void setTicks(u32 ticks);

} // namespace board
