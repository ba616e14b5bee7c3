// Snapshots: start-up, host commands, debug commands. `dev` is the snapshot device.
#pragma once

#include "dsp/encode.h"

extern "C" {
i32 Jpeg_tskInit();
i32 Jpeg_tskDeInit();
i32 JPEG_CmdStart(u32 dev, JPEG_SNAP_PARAM *prm); // NULL: with the device's last parameters
i32 JPEG_CmdStop(u32 dev);
i32 JPEG_CmdSetPrm(u32 dev, JPEG_SNAP_PARAM *prm);

i32 Jpeg_drvProcProcess(char *text);
void Jpeg_drvHelpInfo();
const char *Jenc_tskGetFuncitonList();
}
