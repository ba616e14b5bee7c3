// The debug shell: a developer's "dspinfo keyword:command" reaches the library through a local
// socket and runs here, on the shell's own thread.
#pragma once

#include "dsp/types.h"

extern "C" {
using PROC_CALLBACK = i32 (*)(char *arguments);

/** Starts the server and applies the console level of the environment. */
i32 System_ProcDspTsk();
i32 Proc_registerShellCmd(const char *name, PROC_CALLBACK callback, const char *help);

i32 Sys_tskDspProc(char *arguments);
i32 Proc_drvProcess(const char *arguments);
i32 Proc_drvHelpInfo();

i32 Sys_tskDspDefaultLevel();
i32 Proc_drvDspDefaultLevel();

/** The status dump that the host asks for when it has crashed. */
i32 Proc_handleSignal();
}
