// Stream encryption: start-up, host commands, debug commands.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Cipher_tskInit();
i32 Cipher_tskDeInit(); // kept for its name
i32 CmdProc_cipherCmdProc(u32 cmd, u32 chan, void *prm);

i32 Cipher_drvProcProcess(char *text);
void Cipher_drvHelpInfo();
const char *Cipher_tskGetFuncitonList();
}
