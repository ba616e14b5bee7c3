// The debug shell's server: a small client program sends a developer's command line through a local
// socket, and the command runs here, on the server's thread. Started by the DSP-init command.
#pragma once

#include "dsp/types.h"

extern "C" {
using PROC_CALLBACK = i32 (*)(char *arguments);

/** Starts the server, once, and applies the console level of the environment. */
i32 System_ProcDspTsk();

/** Adds a command beside "dspinfo"; at most four in all. The help text is not copied. */
i32 Proc_registerShellCmd(const char *name, PROC_CALLBACK callback, const char *help);
}
