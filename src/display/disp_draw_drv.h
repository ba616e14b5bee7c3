// Boxes around the faces before the camera. The masks of a device serve one channel at a time, the
// first that draws faces (DISP_DEV::faceChn); when it stops to do so, another one may.
#pragma once

#include "display/disp_dev.h"

extern "C" {
/** After each picture, by the channel's thread; hides the boxes when they are no longer wanted. */
i32 Disp_drvDrawAIContent(DISP_CHN *chn);
/** A box to try the masks with. */
i32 Disp_drvDrawCorner(u32 voDev, const void *prm);
}

namespace dsp {

/** Hides the channel's boxes, if they are there: for a stop, with chnMutexHdl held. */
i32 hideFaces(DISP_CHN &chn);

} // namespace dsp
