// Shows a part of the camera's picture that follows the face. Called by disp_dup_drv while the
// channel's dispPtz is set.
#pragma once

#include "display/disp_dev.h"

extern "C" {
i32 PTZ_drvGetHandle(DISP_CHN *chn); // 0 once the channel has whole pictures to cut from
i32 PTZ_drvProcess(DISP_CHN *chn);   // one picture
}
