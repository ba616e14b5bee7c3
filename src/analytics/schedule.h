// Passes at a steady pace, counted from a start. After a stall the last few follow at once. For the
// threads of this folder, which rest in between; whoever uses it holds a lock.
#pragma once

#include "dsp/types.h"
#include "platform/clock.h"
#include "soc/memory.h"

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

    /** Milliseconds until the next pass; 0 when it is due, which counts it. */
    u32 takeDue()
    {
        const u64 time = now();
        leaveOutMissed(passes, time - startMs, period);
        const u64 due = startMs + u64{period} * passes;
        if (time < due)
            return due - time;
        passes++;
        return 0;
    }
};

} // namespace dsp
