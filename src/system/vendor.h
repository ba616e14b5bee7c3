// Start and end of the neural engine's driver and of the SoC's layers. Used by the modules that
// create engines, and by the shut-down.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Starts the driver for a memory id and prints the versions; 0, or the driver's error. */
i32 VENDOR_Init(u32 param);
i32 VENDOR_Uninit();
i32 VENDOR_Videoproc_Init(); // kept for its name
i32 VENDOR_Videoproc_Uninit();
}
