// The debug shell's "cap:" commands.
#pragma once

#include <cstdio>

#include "dsp/types.h"

extern "C" {
i32 Capt_drvProcProcess(char *text);
void Capt_drvHelpInfo();
i32 Capt_drvStatusInfo();
void Capt_drvStatusInfoToFile(FILE *file);
}
