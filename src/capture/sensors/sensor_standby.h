// How each kind of sensor goes into standby and wakes, for its record in the sensors' table.
#pragma once

#include "dsp/types.h"

extern "C" {
// `standby` is 1 for standby; everything else wakes the sensor.
i32 VI_IMX307_SetStandby(u32 chan, u32 standby);
i32 VI_OS02K10_SetStandby(u32 chan, u32 standby);
i32 VI_OS02D10_SetStandby(u32 chan, u32 standby);
i32 VI_OS02H10_SetStandby(u32 chan, u32 standby);
}
