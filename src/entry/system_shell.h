// The system module's answers in the debug shell: version, memory, the host's settings, pools,
// histories of commands and events.
#pragma once

#include <cstdio>

#include "dsp/types.h"

extern "C" {
const char *Sys_tskGetFuncitonList();
void Sys_drvHelpInfo();
i32 Sys_drvProcProcess(char *text);

i32 Sys_drvStatusInfo();
i32 Sys_drvHostCmdInfo();
i32 Sys_drvCbFuncInfo();
void Sys_drvStatusInfoToFile(FILE *file);
}
