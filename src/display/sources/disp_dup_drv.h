// Cameras' pictures on the display. Called by disp_source and the channel's thread, with the
// channel's chnMutexHdl held.
#pragma once

#include "display/disp_dev.h"

extern "C" {
/**
 * Gets the channel its camera's out channel, unless it has that from before, and puts its
 * createFlags into the source record.
 */
i32 Disp_drvAskHandleDup(DISP_CHN *chn, u32 dupIdx);
i32 Disp_drvPutDup(DISP_CHN *chn);    // gives the out channel back
i32 Disp_drvSetChnDup(DISP_CHN *chn); // asks for upright pictures of the window's size
i32 Disp_drvRestDup(DISP_CHN *chn);   // asks for none until the next Disp_drvSetChnDup
i32 Disp_halBindDup(DISP_CHN *chn);
i32 Disp_halUnBindDup(DISP_CHN *chn);

/** One picture, of whatever the channel shows of its camera. */
i32 Disp_drvNormalQueueProcessDup(DISP_CHN *chn);
i32 Disp_drvNormalBindProcessDup(DISP_CHN *chn);
i32 Disp_drvNormalCpyProcessDup(DISP_CHN *chn);
}
