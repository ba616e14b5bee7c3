// Passes at a steady pace, counted from a start. After a stall they follow at once until they have
// caught up. For threads that look whether it is time; whoever uses it holds a lock.
#pragma once

#include "board/soc/memory.h"
#include "dsp/types.h"

namespace dsp {

struct Schedule {
    u64 startMs;
    u32 period; // milliseconds
    u32 passes;

    static u64 now() { return hd_gettime_us() / 1000; }

    void restart()
    {
        startMs = now();
        passes = 0;
    }

    /** Counts the pass that is due. */
    bool takeDue()
    {
        if (now() <= startMs + u64{period} * passes)
            return false;
        passes++;
        return true;
    }
};

} // namespace dsp
