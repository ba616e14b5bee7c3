// Cameras' pictures on the display. Called by disp_source and the channel's thread, with the
// channel's chnMutexHdl held.
#pragma once

#include "display/disp_dev.h"

extern "C" {
/** Puts an out channel of the camera into the channel's source record, with its createFlags. */
i32 Disp_drvAskHandleDup(DISP_CHN *chn, u32 dupIdx);
i32 Disp_drvPutDup(DISP_CHN *chn);    // gives it back; the record has none any more
i32 Disp_drvSetChnDup(DISP_CHN *chn); // asks for upright pictures of the window's size
i32 Disp_halBindDup(DISP_CHN *chn);
i32 Disp_halUnBindDup(DISP_CHN *chn);
i32 Disp_drvGetLastDevNoDup(const DISP_CHN *chn); // the distribution's object, -1 without one

/** One picture, of whatever the channel shows of its camera. */
i32 Disp_drvNormalQueueProcessDup(DISP_CHN *chn);
i32 Disp_drvNormalBindProcessDup(DISP_CHN *chn);
i32 Disp_drvNormalCpyProcessDup(DISP_CHN *chn);
}
