// The motion library behind a channel of motion detection.
#pragma once

#include "analytics/md_drv.h"

extern "C" {
i32 MD_algCreate(MD_DEV_INFO *info); // goes on where a failed one stopped
i32 MD_algSetPrm(MD_DEV_INFO *info, const MD_PARAM *prm);
i32 MD_algProc(MD_DEV_INFO *info, const u8 *luma, MD_RESULT *result);
i32 MD_algDelete(); // kept for its name
}
