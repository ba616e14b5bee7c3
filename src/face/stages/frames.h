// The cameras' pictures in the face pipeline: borrowed in place for a moment, and given back when
// its buffer begins the next one. For the status thread.
#pragma once

#include "dsp/types.h"

struct DfrBuffer;

extern "C" {
/** Asks for two channels of each camera, unless there are some. With startLock. */
i32 Dfr_drvSetDupParam();

/** -1 when the pictures aren't there or don't belong together; then none is borrowed. */
i32 Dfr_drvFrameCopy(DfrBuffer &buf);
void Dfr_drvFramePut(DfrBuffer &buf);
}
