// Settings of the face pipeline.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Dfr_drvSetRotation(u32 rotation);                 // quarter turns of the captured pictures
i32 Dfr_drvSolidSetPrm(u32 chan, u32 key, u32 value); // liveness, as FldKeyParam
}
