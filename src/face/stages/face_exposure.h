// Has the cameras expose for faces.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

/** Tells the ISP of a camera how bright the middle of a face is. */
extern "C" i32 Dfr_drvFaceAe(u32 ispChan, const SAL_FRAME_BUF *frame, const NORM_RECT *rect);
