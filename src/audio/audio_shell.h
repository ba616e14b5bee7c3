// The debug shell's "aud:" commands.
#pragma once

#include <cstdio>

#include "dsp/types.h"

extern "C" {
i32 Audio_drvProcProcess(char *text);
void Audio_drvHelpInfo();
void Audio_drvStatusInfoToFile(FILE *file);
}
