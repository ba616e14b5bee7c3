// Brings up the device of the SoC's video-processing unit behind an object of frame distribution.
#pragma once

#include "vproc/dup_hal.h"

constexpr u32 DUP_ISP_COUNT = 3;

extern "C" {
/**
 * Fills in the ids and paths of the next free device. After a failure the next call goes on with
 * those in the record, since ids never return. What consumers can set again themselves is no
 * failure.
 */
i32 Dup_halInitDefAttr(u32 width, u32 height, DUP_HAL_MOD_PRM *prm, u32 ddr);
}

namespace dsp {

/** How the pictures of a path's device come in: 1 left and right, 2 top and bottom, 3 both. */
i32 mirrorInput(u32 path, u32 mode);

/** The memory chip for an object's pictures: with two chips, the first camera has its own. */
u32 ddrOfObject(u32 idx);
i32 chooseDdr(u32 path, u32 ddr);

} // namespace dsp
