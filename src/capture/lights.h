// The fill lights of the cameras. Called by capture; what the host may ask of the board driver
// (backlight, infrared cut, sensor reset, motion pin) is declared in dsp/dsp.h.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Switches the white light (channel 0) or the infrared light; 0 is off. */
i32 HAL_flashlight(u32 chan, u32 value);
i32 HAL_setIrLightFreq(u32 fps);
i32 HAL_getIrLightFreq(u32 *fps); // kept for its name
u32 HAL_IsLightSupportFsin();     // 1 when the infrared light follows the frame rate
}
