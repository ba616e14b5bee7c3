// Makes all of audio at DSP-init, its threads last.
#pragma once

#include "dsp/types.h"

extern "C" {
/** 0 also on a device without audio, and when everything stands already. */
i32 Audio_drvCreate();
}
