// Fusion of infrared and visible pictures: start-up, host commands, debug commands.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Eif_tskInit();
i32 CmdProc_eifCmdProc(u32 cmd, u32 chan, void *prm);

i32 Eif_drvProcProcess(char *text);
void Eif_drvHelpInfo();
const char *Eif_tskGetFuncitonList();
}
