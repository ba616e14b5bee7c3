// How far a face is from the terminal, by the pictures of both cameras.
#pragma once

#include "dsp/capture.h"

extern "C" {
i32 Dfr_DepthCreate();
i32 Dfr_DepthParam(const DFR_CALIB_PARAM *calib);
}
