// Shows a part of the camera's picture that follows the face. Called by disp_dup_drv while the
// channel's dispPtz is set.
#pragma once

#include "display/disp_dev.h"

extern "C" {
/** Shows a part of the whole picture; without one, the unit that is bound to the camera cuts it. */
i32 PTZ_drvProcess(DISP_CHN *chn, const SAL_FRAME_BUF *whole);
}
