// The face engine as picture modelling uses it.
#pragma once

#include "face/pictures/bm_buffer.h"

extern "C" {
i32 Dfr_drvImageEngInit(); // the engine and its frames; once, and on where a failure stopped

/**
 * Lets the engine look at frames[0]: SOC_MODE_PICTURE_FACES or SOC_MODE_PICTURE_MODEL. -1 when it
 * can't; else answer.status tells what has come of it.
 */
i32 Dfr_ImageDFR(BmBufInfo *buf, u32 procMode);
}

namespace dsp {

/** All buffers use the engine's frames in turn. */
void lendEngineFrames(BmBufInfo &buf);

/** Copies an NV12 picture without gaps to a frame that has room for it. */
void copyPicture(const SAL_FRAME_BUF &from, SAL_FRAME_BUF &to);

} // namespace dsp
