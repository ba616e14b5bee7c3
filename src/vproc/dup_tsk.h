// Start of frame distribution: an object for each camera, whose pictures it gives to many
// consumers. They hold a channel of it: dup_chan.h.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Creates each camera's capture object and the distribution of its pictures. */
i32 DUP_tskInit();
i32 DUP_moduleCreate(u32 idx);

/** 1 left and right, 2 top and bottom, 3 both; a failure is only logged. */
i32 DUP_setInMirror(u32 idx, u32 mirror);
}
