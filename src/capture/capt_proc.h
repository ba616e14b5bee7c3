// The debug shell's "cap:" commands.
#pragma once

#include <cstdio>

#include "dsp/types.h"

extern "C" {
i32 Capt_drvProcProcess(char *text);
i32 Capt_drvHelpInfo();
i32 Capt_drvStatusInfo();
i32 Capt_drvStatusInfoToFile(FILE *file);
}
