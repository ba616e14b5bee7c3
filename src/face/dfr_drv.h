// Settings of the face pipeline.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Dfr_drvSetRotation(u32 rotation); // quarter turns of the captured pictures
}
