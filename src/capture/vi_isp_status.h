// Exposure and day or night by the sensor's gain: a thread of its own, started with the private
// ISP.
#pragma once

#include "dsp/types.h"

extern "C" {
void *VI_ISP_StatusUpdateThr(void *unused);
i32 VI_ISP_SwExposureTime(u32 chan, float factor);

/** Brightness of a detected face, 1 to 255: exposure follows it. */
i32 VI_ISP_SendFaceYuvLuma(u32 chan, u32 luma);
}
