// Creates the face pipeline and the engine, and starts and stops them.
#pragma once

#include "dsp/face.h"

extern "C" {
i32 Dfr_drvCreateHal(); // the engine: once, and on where a failure stopped; from any thread
i32 Dfr_drvFLDInit();   // the liveness library
}
