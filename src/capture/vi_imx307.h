// Standby of the IMX307 sensor, for vi_isif.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 VI_IMX307_SetStandby(u32 chan, u32 standby); // 1 standby, else awake
}
