// The fused pictures of both cameras, for encoder, displays and snapshots.
#pragma once

#include "dsp/types.h"
#include "vproc/dup_chan.h"
#include "vproc/latest_frame.h"

extern "C" {
/** The newest fused picture, once for each consumer (0 to 31). */
i32 Eif_drvGetFrame(u32 consumer, LATEST_FRAME_REF *ref);
i32 Eif_drvPutFrame(u32 consumer, const LATEST_FRAME_REF *ref);

/** Lends fusion the encoder's channel of visible pictures, so that it needs none of its own. */
i32 Eif_drvVencSetDupHandle(DUP_CHAN_HANDLE *handle);

i32 Eif_drvIsStart(); // dsp::isFusing() with 0 for yes, else -1
/** How far away the face is on which both pictures shall meet, in metres. */
i32 Eif_drvSetBvDist(const float *distance);
}

namespace dsp {

/** Whether encoder, displays and snapshots show fused pictures in place of the visible camera's. */
bool isFusing();

} // namespace dsp
