// The debug-shell commands behind "dspinfo FrameOut:".
#pragma once

#include "dsp/types.h"

extern "C" {
i32 FrameOut_drvProcProcess(char *text);
void FrameOut_drvHelpInfo();
const char *FrameOut_tskGetFuncitonList();
}
