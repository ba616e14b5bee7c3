// Standby of the OS02D10 sensor, for vi_isif.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 VI_OS02D10_SetStandby(u32 chan, u32 standby); // 1 standby, else awake
}
