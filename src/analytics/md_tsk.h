// Motion detection: start-up, host commands, debug commands.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Md_tskInit();
i32 Md_CmdStart(u32 chan, u32 reserved);
i32 Md_CmdStop(u32 chan, u32 reserved);
i32 Md_CmdSetPrm(u32 chan, void *prm);

i32 Md_drvProcProcess(char *text);
void Md_drvHelpInfo();
const char *Md_tskGetFuncitonList();
}
