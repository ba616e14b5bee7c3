// The library as a host holds it after InitDspSys.
#pragma once

#include "dsp/dsp.h"

/** Loads the library on the board that a test has chosen; its parameter block. */
DSP_INIT_PARA &loadLibrary(DSP_DATA_CALLBACK callback = nullptr);
