// How long something takes on average, for the status tables.
#pragma once

#include "dsp/types.h"

namespace dsp {

class MeanTime {
public:
    /** Adds a time; the new average. */
    u32 add(u32 time)
    {
        sum_ += time;
        return u32(sum_ / ++count_);
    }

private:
    u64 sum_ = 0;
    u32 count_ = 0;
};

} // namespace dsp
