// Whether a person wears a helmet. Called by the consumer of the engine's results.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

struct DfrBuffer;

extern "C" {
/** Asks the engine at once: 1 with a helmet, else 0, also when it can't be told. */
u32 Dfr_drvHelmetDetect(DfrBuffer *buf, u32 person);

/** Scales a face, with the room that a helmet takes, into the whole helmet frame. */
i32 Dfr_drvCopyHelmetFace(const SAL_FRAME_BUF *source, const SAL_FRAME_BUF *helmet,
                          const NORM_RECT *face);
}
