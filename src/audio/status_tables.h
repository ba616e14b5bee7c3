// Tables of what audio is doing, for the debug shell and the status dump.
#pragma once

#include <cstdio>

#include "dsp/types.h"

extern "C" {
void Audio_drvStatusInfo();
void Audio_drvStatusInfoToFile(FILE *file);
}
