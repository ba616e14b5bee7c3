// Recognition of 2D codes.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Qr_tskInit();
i32 Qr_CmdStart(u32 chan, void *prm);
i32 Qr_CmdStop(u32 chan, void *prm);
i32 Qr_CmdStartSaveYUV(u32 chan);
i32 Qr_CmdStoptSaveYUV();

i32 Qr_drvIdrProcLog(u32 flag); // of the ID-card reader's recogniser

i32 Qr_drvProcProcess(char *text);
void Qr_drvHelpInfo();
const char *Qr_tskGetFuncitonList();
}
