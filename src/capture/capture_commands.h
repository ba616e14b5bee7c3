// The host's camera commands, groups 0x8001 and 0x8007.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 CmdProc_captCmdProc(u32 cmd, u32 chan, void *prm);
}
