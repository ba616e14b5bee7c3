// Sends a display to sleep, and marks pictures for the device behind an HDMI cable.
#pragma once

#include "platform/frame.h"

extern "C" {
i32 Disp_halStandbyStart(u32 voDev); // both with the device's layerMutexHdl held
i32 Disp_halStandbyStop(u32 voDev);

/** Writes the flag into the picture's first line. */
i32 Disp_halHdmiDaulOutputProtocol(const SAL_FRAME_BUF *frame, u32 flag);
}
