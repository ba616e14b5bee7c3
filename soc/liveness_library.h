// The liveness library: whether a face before the cameras is alive.
#pragma once

#include <cstddef>

#include "dsp/types.h"

enum FLD_KEY : u32 {
    FLD_KEY_VERSION = 1,    // read: text
    FLD_KEY_BUILD_TIME = 2, // read: text
    FLD_KEY_MODEL_DIR = 7,  // text
    FLD_KEY_TWO_DDR = 8,    // i32
    FLD_KEY_MAX = 8,
};

/** How a camera took its picture. */
struct FLD_ISP {
    char time[32];
    float gain;
    i32 sharpness;
    i32 wdr;
};
static_assert(sizeof(FLD_ISP) == 44);

/** A face in a camera's picture, in pixels; one line follows the other without a gap. */
struct FLD_FACE {
    const u8 *luma; // NULL: this camera has none
    u32 width;
    u32 height;
    i32 rect[4]; // x, y, width, height
    i32 points[5][2];
};
static_assert(sizeof(FLD_FACE) == 68);

extern "C" {
/** Keys 0, 1, 2 and 8 take the address of an i32, 3 to 7 a text. `channel` is 0. */
i32 FLD_SetKeyParam(u32 channel, u32 key, const void *value);
i32 FLD_GetKeyParam(u32 channel, u32 key, char *text); // up to 1024 bytes
/** The codes of two models, such as "R52" and "W52". */
i32 FaceLD_Init(const char *first, const char *second);
i32 FaceLD_DeInit();

/**
 * 1 live, 0 not live, larger: error. Each record is an array for the visible and the infrared
 * camera. With one camera `isp` is NULL; boards without the engine's own liveness pass no `face` at
 * night. `mode` is the scene, 0 to 5, and 6 more with a mask.
 */
i32 FaceLD_EFZ(const FLD_ISP *isp, const FLD_FACE *face, i32 mode);
}
