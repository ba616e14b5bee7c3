// Consumer of the engine's results for live faces: decides which stages get a moment.
#pragma once

#include "face/dfr_hal.h"

extern "C" {
i32 Dfr_drvCbMainOutput(u32 kind, DfrEngBuffer *buffer, const DFR_ENG_RESULT *result);
}
