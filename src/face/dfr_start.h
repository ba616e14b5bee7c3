// Creates the face pipeline and the engine, and starts and stops them.
#pragma once

#include "dsp/face.h"

extern "C" {
i32 Dfr_drvRegistCtrlC(); // finds the cameras, when the library starts
i32 Dfr_drvFaceDetect(const DfrFdStartParam *pstFdInfoSt); // the first one creates all

i32 Dfr_drvCreateHal(); // the engine: once, and on where a failure stopped; from any thread
i32 Dfr_drvFLDInit();   // the liveness library
}
