// Recognition of 2D codes: start-up, host commands, debug commands.
#pragma once

#include "dsp/analytics.h"

extern "C" {
i32 Qr_tskInit();
i32 Qr_CmdStart(u32 dev, const QR_PARAM *prm);
i32 Qr_CmdStop(u32 dev, const QR_PARAM *prm);
i32 Qr_CmdSetPrm(); // kept for its name
i32 Qr_CmdStartSaveYUV();
i32 Qr_CmdStoptSaveYUV();

i32 Qr_drvInit();
i32 Qr_drvStart(u32 dev, const QR_PARAM *prm); // without a record: the visible camera
i32 Qr_drvStop(u32 dev, const QR_PARAM *prm);
i32 Qr_drvSetPrm();
i32 Qr_drvSaveYUV(u32 enable); // writes each searched picture to a file

i32 Qr_drvProcProcess(char *text);
void Qr_drvHelpInfo();
const char *Qr_tskGetFuncitonList();
}
