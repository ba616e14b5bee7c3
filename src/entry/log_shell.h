// The debug shell's "log4j:" command.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Log4j_procProcess(char *text);
void Log4j_helpInfo();
const char *Log4j_getFuncitonList();
}
