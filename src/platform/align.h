// Sizes and strides rounded to the multiples that the SoC's units ask for.
#pragma once

#include "dsp/types.h"

namespace dsp {

constexpr u32 alignDown(u32 value, u32 multiple)
{
    return value - value % multiple;
}

/** Values near 4 GiB wrap. */
constexpr u32 alignUp(u32 value, u32 multiple)
{
    return alignDown(value + multiple - 1, multiple);
}

} // namespace dsp
