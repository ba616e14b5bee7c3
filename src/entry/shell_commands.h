// The shell command "dspinfo keyword:command": finds the module of the keyword and hands it the
// command. Called on the shell server's thread.
#pragma once

#include <span>

#include "dsp/types.h"

extern "C" {
i32 Sys_tskDspProc(char *arguments);
i32 Proc_drvProcess(const char *arguments);
i32 Proc_drvHelpInfo();

i32 Sys_tskDspDefaultLevel();  // the console's level at the start
i32 Proc_drvDspDefaultLevel(); // from the environment variable "dspLevel"
}

namespace dsp {

/** Joins the keyword lists of all modules; the text is always ended. */
void listShellKeywords(std::span<char> text);

} // namespace dsp
