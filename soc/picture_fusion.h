// The picture fusion library: merges the luma planes of two cameras' pictures. 0 is success.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Planes have no gaps; `out` gets a plane of the decoded picture's size. */
i32 image_fusion(float kx, float ky, float z0, float delta_x, float delta_y, float f1, float dx,
                 float dy, float dz, float pixel, const u8 *live, i32 live_width, i32 live_height,
                 const u8 *decoded, i32 width, i32 height, u8 *out);
}
