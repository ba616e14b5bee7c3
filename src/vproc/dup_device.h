// Brings up the device of the SoC's video-processing unit behind an object of frame distribution.
#pragma once

#include "vproc/dup_hal.h"

constexpr u32 DUP_ISP_COUNT = 3;

namespace dsp {

/** Fills in the ids and paths; a failure does not give them back, since ids never return. */
i32 openDevice(DUP_HAL_MOD_PRM &prm, u32 width, u32 height, u32 ddr);

/** The memory chip for an object's pictures: with two chips, the first camera has its own. */
u32 ddrOfObject(u32 idx);
i32 chooseDdr(u32 path, u32 ddr);

} // namespace dsp
