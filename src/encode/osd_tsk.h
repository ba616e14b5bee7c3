// Text and time in encoded pictures: start-up and host commands.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 InitOsd();
i32 CmdProc_osdCmdProc(u32 cmd, u32 chan, void *prm);
}
