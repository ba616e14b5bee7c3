// The debug shell's "enc:" commands.
#pragma once

#include <cstdio>

#include "dsp/types.h"

extern "C" {
i32 Venc_drvProcProcess(char *text);
void Venc_drvHelpInfo();
void Venc_drvStatusInfoToFile(FILE *file);
}
