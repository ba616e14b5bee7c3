// Debugging aid: what the frame distribution makes of the USB camera's pictures.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Appends one decoded picture to a file on the memory card. */
i32 usbCam_drvGetYUVfromDup(); // kept for its name
}
