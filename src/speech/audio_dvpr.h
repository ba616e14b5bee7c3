// Voiceprint registration and recognition.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_DvprSetSupport();

i32 Audio_DvprProcProcess(char *text);
void Audio_DvprHelpInfo();
const char *Audio_DvprGetFuncitonList();
}
