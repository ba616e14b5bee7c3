// Start of the SoC's media layer and its clock.
#pragma once

#include "dsp/types.h"

extern "C" {
/** The SoC's clock in milliseconds; 0 until the media layer has been started. */
u32 SysHal_drvGettime();
}
