// Judges whether the persons of a moment are alive, and how far away they are.
#pragma once

#include "dsp/types.h"

struct DfrBuffer;

constexpr float DFR_DISTANCE_UNKNOWN = 1000;

extern "C" {
void *Dfr_drvParallelThread(void *);
i32 Dfr_drvFaceFollowProc(DfrBuffer *buf);

/** The engine's score as a verdict: 1 or 0 comes back in `live`. Masks take their own measure. */
i32 Dfr_drvQoxLdTransfer(u32 mask, u32 level, float score, u32 *live);
}
