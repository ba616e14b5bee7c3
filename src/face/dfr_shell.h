// The debug shell's "dfr:" and "bm:" commands.
#pragma once

#include <cstdio>

#include "dsp/types.h"

extern "C" {
i32 Dfr_drvProcProcess(char *text);
void Dfr_drvHelpInfo();
const char *Dfr_tskGetFuncitonList();
void Dfr_drvBuffStatusTofile(FILE *file);

i32 Dfr_imageProcProcess(char *text);
void Dfr_imageHelpInfo();
const char *Dfr_tskGetBmFuncitonList();
}
