// Face recognition: start-up, host commands, and the shut-down that ends the process.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Dfr_tskInit();
i32 Dfr_tskDeInit();
i32 Dfr_tskCmdProc(u32 chan, u32 cmd, void *prm);
}
