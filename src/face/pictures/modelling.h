// Learns faces from the host's pictures.
#pragma once

#include "dsp/face.h"

extern "C" {
i32 Dfr_ImageBuildModel(BmRequest *request);
i32 Dfr_drvImageBmDeInit();

/** The next request's model comes here and not to the host; `doneFlag` becomes 1 at its end. */
i32 Dfr_ImageCallBackProc(u32 wait, u8 *model, u32 *doneFlag);
i32 Dfr_imageBmInfo(); // status tables

/** Between the eyes, in whole pixels of a picture of that size; -1 without points. */
i32 Dfr_ImageEyeDist(const SAL_VideoPoint *points, u32 width, u32 height, u32 *distance);
}
