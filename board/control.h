// What tests do with the simulated board: look at the calls that it received, let calls fail, and
// set what its sensors, nodes and clocks show. Each family of units has a section of its own.
#pragma once

#include <string>
#include <vector>

#include "dsp/types.h"

namespace board {

// --- Calls -------------------------------------------------------------------------------------

/** One call into the board with a copy of its record. Node requests are named "path request". */
struct Call {
    std::string function;
    std::vector<u8> argument;

    /** The argument's word at a byte offset. */
    u32 word(size_t offset = 0) const;
};

/** The newest calls, oldest first; frequent calls (clocks, frames) are only counted. */
std::vector<Call> calls();
std::vector<Call> calls(const std::string &function);
u32 callCount(const std::string &function);
void clearCalls();

/** Lets the next `count` calls of a function answer `result` and do nothing. */
void failNext(const std::string &function, u32 count = 1, i32 result = -1);

} // namespace board
