// Captured samples that wait until they make a frame of 40 ms.
#pragma once

#include <cstring>

#include "dsp/types.h"

namespace dsp {

template <u32 capacity>
struct SampleFifo {
    i16 samples[capacity];
    u32 fill;

    i16 *end() { return samples + fill; }
    void drop(u32 count)
    {
        fill -= count;
        memmove(samples, samples + count, fill * sizeof(i16));
    }
};

} // namespace dsp
