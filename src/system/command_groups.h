// The switches of the command groups: they refuse what the board cannot serve and hand each command
// to its module. Called by SendCmdToDsp.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 CmdProc_sysCmdProc(u32 cmd, u32 chan, void *param);
i32 CmdProc_captCmdProc(u32 cmd, u32 chan, void *param);
i32 CmdProc_encCmdProc(u32 cmd, u32 chan, void *param);
i32 CmdProc_vdecCmdProc(u32 cmd, u32 chan, void *param);
i32 CmdProc_dispCmdProc(u32 cmd, u32 chan, void *param);
i32 CmdProc_audioCmdProc(u32 cmd, u32 chan, void *param);
i32 CmdProc_dfrCmdProc(u32 cmd, u32 chan, void *param);
i32 CmdProc_fldCmdProc(u32 cmd, u32 chan, void *param);
i32 CmdProc_vdaCmdProc(u32 cmd, u32 chan, void *param);
}
