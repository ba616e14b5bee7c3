// The latest picture of each camera, for consumers that ask at their own pace.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 FrameOut_drvInit();

i32 FrameOut_drvProcProcess(char *text);
void FrameOut_drvHelpInfo();
const char *FrameOut_tskGetFuncitonList();
}
