// Rectangles of a luma plane or NV21 picture in ordinary memory: brightness, cut-outs, test
// colours.
#pragma once

#include "dsp/types.h"

extern "C" {
/** The rectangle's mean luma + 1, at most 255; -1 when it is empty or leaves the picture. */
i32 SAL_CalAreaAvgLumaInYuv(u32 x, u32 y, u32 w, u32 h, u32 picW, u32 picH, const u8 *yPlane);
i32 SAL_CreateOneNv21ColorBox(u32 x, u32 y, u32 w, u32 h, u32 picW, u32 picH, const u8 *rgb,
                              u8 *nv21);
/** A chart of 24 colour boxes on grey. */
i32 SAL_Create24BitNV21(u32 picW, u32 picH, u8 *nv21); // kept for its name
/** Kept for its name. */
i32 SAL_CopyYrectFromYuv(u32 x, u32 y, u32 w, u32 h, u32 picW, u32 picH, const u8 *yPlane, u8 *dst);
}
