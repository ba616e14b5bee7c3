// Fill lights, infrared-cut filter, panel, sensor reset and motion pin: the board driver's nodes.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Switches the white light (channel 0) or the infrared light; 0 is off. */
i32 HAL_flashlight(u32 chan, u32 value);
i32 HAL_setIrLightFreq(u32 fps);
i32 HAL_getIrLightFreq(u32 *fps);
u32 HAL_IsLightSupportFsin(); // 1 when the infrared light follows the frame rate
i32 HAL_backLight(u32 level);
i32 HAL_MdGetPinValue(u32 *value);
i32 HAL_sensorReset(u32 sensor);
i32 HAL_SwitchIcr(u32 state); // 1 night, 0 day
}
