// Speech recognition.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_lasrSetSupport();

i32 Audio_SpeehRecProcProcess(char *text);
void Audio_SpeehRecHelpInfo();
const char *Audio_SpeehRecGetFuncitonList();
}
