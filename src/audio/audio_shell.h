// The debug shell's "aud:" commands.
#pragma once

#include "audio/status_tables.h"

extern "C" {
i32 Audio_drvProcProcess(char *text);
void Audio_drvHelpInfo();
}
