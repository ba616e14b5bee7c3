// The debug shell's "dis:" commands.
#pragma once

#include <cstdio>

#include "dsp/types.h"

extern "C" {
i32 Disp_drvProcProcess(char *text);
void Disp_drvHelpInfo();
void Disp_drvStatusInfo();
void Disp_drvStatusInfoToFile(FILE *file);
}
