// Boxes around the faces before the camera. The masks of a device serve one channel at a time, the
// first that draws faces (DISP_DEV::faceChn); when it stops to do so, another one may.
#pragma once

#include "display/disp_dev.h"

extern "C" {
/** After each picture, by the channel's thread; hides the boxes when they are no longer wanted. */
i32 Disp_drvDrawAIContent(DISP_CHN *chn);
/** A box to try the masks with. */
i32 Disp_drvDrawCorner(u32 voDev, const void *prm);

// Single steps between a picture and the panel, for boxes that somebody else places. Rotations are
// quarter turns.

i32 Disp_drvCalPosAfterMirror(u32 width, SAL_CROP *rect); // kept for its name
/** -1 when the rectangle is not wholly in the window. */
i32 Disp_drvCalPosAfterCrop(const SAL_CROP *window, SAL_CROP *rect); // kept for its name
/**
 * From the turned picture, which has this size, back to the one before; also for the output's.
 * Kept for its name.
 */
i32 Disp_drvCalPosBeforeRotate(u32 width, u32 height, u32 rotation, SAL_CROP *rect);
i32 Disp_drvCalPosAfterRotate(u32 rotation, NORM_RECT *rect); // kept for its name
}

namespace dsp {

/** Hides the channel's boxes, if they are there: for a stop, with chnMutexHdl held. */
i32 hideFaces(DISP_CHN &chn);

} // namespace dsp
