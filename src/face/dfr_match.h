// Pairs the faces that the visible and the infrared camera see.
#pragma once

#include "dsp/capture.h"

extern "C" {
i32 Dfr_CablicCreate();
i32 Dfr_CablicInit(u32 afType); // once: the face distance by the lens type
i32 Dfr_CablicParam(const DFR_CALIB_PARAM *calib);
}
