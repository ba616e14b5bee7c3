// The binocular projection library: where the visible camera sees what the infrared one sees.
// 1 is success.
#pragma once

#include "dsp/types.h"

constexpr u32 SOC_PROJECTION_SIDE = 65; // nodes of a row, and rows

struct BVPROJ_PROJ_INPUT {
    double leftK[9]; // the infrared camera
    double leftD[8];
    double rightK[9]; // the visible one
    double rightD[8];
    double rotation[9];
    double shift[3];
    double distance; // metres
    u32 width;
    u32 height;
};
static_assert(sizeof(BVPROJ_PROJ_INPUT) == 384);

/** Pixels of the visible picture, by rows; they may lie outside. */
struct SOC_PROJECTION_MAP {
    double x[SOC_PROJECTION_SIDE][SOC_PROJECTION_SIDE];
    double y[SOC_PROJECTION_SIDE][SOC_PROJECTION_SIDE];
};

constexpr u32 SOC_PROJECTION_VERSION = 7;

extern "C" {
i32 ZORBV_PROJ_GetConfig(u32 item, u32 *value, u32 size);
i32 ZORBV_PROJ_Process(const BVPROJ_PROJ_INPUT *input, SOC_PROJECTION_MAP *map);
}
