// Debugging aid: what the frame distribution makes of a camera's pictures.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Saves the next ten pictures of a camera in one file on the memory card. */
i32 DUP_drvGetYUVfromDup(u32 idx); // kept for its name
}
