// Boxes that the output lays over a device's picture, as four corners each.
#pragma once

#include "dsp/types.h"

struct DISP_FACE_CORNER_PRM {
    u32 dispW;
    u32 dispH;
    u32 x; // in the turned picture, before it is mirrored
    u32 y;
    u32 w;
    u32 h;
    u32 thick;
    u32 v_line_len;
    u32 h_line_len;
    u32 color;
};
static_assert(sizeof(DISP_FACE_CORNER_PRM) == 40);

extern "C" {
/** A box too small to be drawn is hidden. `index` is 0 to 4. */
i32 Disp_halDrawFaceCorner(u32 voDev, u32 index, const DISP_FACE_CORNER_PRM *prm);
i32 Disp_halStopFaceCorner(u32 voDev, i32 index); // -1: all
}
