// The debug-shell commands behind "dspinfo dup:".
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Dup_drvProcProcess(char *text);
void Dup_drvHelpInfo();
const char *Dup_tskGetFuncitonList();
}
