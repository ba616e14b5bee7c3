// Pictures lent to open-platform clients. `cliId` is the client channel.
#pragma once

#include "dsp/dsp.h"

extern "C" {
i32 ZorFlow_tskInit();
i32 ZorFlow_tskDeInit(); // kept for its name
i32 FUN_HOST_CMD_ZORFLOW_GET_YUV(u32 cliId, u32 chan, DUZADAVO_VIDEO_FRAME *frame);
i32 FUN_HOST_CMD_ZORFLOW_PUT_YUV(u32 cliId, u32 chan, DUZADAVO_VIDEO_FRAME *frame);

i32 Zorflow_drvProcProcess(char *text);
void Zorflow_drvHelpInfo();
const char *Zorflow_tskGetFuncitonList();
}
