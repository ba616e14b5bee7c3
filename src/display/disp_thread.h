// The thread of a display channel: each turn shows one picture of the channel's source and draws
// the faces on it.
#pragma once

#include "display/disp_dev.h"

extern "C" {
void *Disp_drvThrMain(void *chn);

/** Counts a picture that is shown. */
i32 Disp_drvCalFps(DISP_CHN *chn);
}
