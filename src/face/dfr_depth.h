// How far a face is from the terminal, by the pictures of both cameras.
#pragma once

#include "dsp/capture.h"

struct FACE_DEPTH_INST_PARAM;

extern "C" {
i32 Dfr_DepthCreate();
i32 Dfr_DepthParam(const DFR_CALIB_PARAM *calib);          // resets the tuning
i32 Dfr_DepthInstParam(const FACE_DEPTH_INST_PARAM *inst); // tuning, for trials; kept for its name
i32 Dfr_DepthResolution(u32 width, u32 height);

/** Of a face with its five points, in metres; 1000 without a calibration. */
i32 Dfr_DepthProc(const NORM_RECT *infraredRect, const SAL_VideoPoint *infraredPoints,
                  const NORM_RECT *visibleRect, const SAL_VideoPoint *visiblePoints,
                  float *distance);
}
