// Frame distribution: one object for each camera, whose pictures it gives to many consumers.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 DUP_setInMirror(u32 idx, u32 mirror);
}
