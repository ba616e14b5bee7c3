// Pictures of the persons of a moment: the whole ones, which all of them share, and one of each
// face.
#pragma once

#include "dsp/types.h"

extern "C" {
void *Dfr_drvEncThread(void *);

/** The rectangle around a face that is `scale` times as large, cut off at the picture's edges. */
i32 Dfr_drvCropPos(const NORM_RECT *face, NORM_RECT *crop, float scale);
}
