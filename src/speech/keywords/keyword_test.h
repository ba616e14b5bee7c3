// Lets the light spotter hear a file in place of the microphone. Called by the debug shell of
// audio, through Audio_SpeechDebugProc.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Without a path it hears what the spotter's dump has kept. A `start` of 0 ends the test. */
i32 Audio_SpeechKwsProcTest(u32 loop, u32 start, const char *path);
void *Audio_SpeechKwsProcTestMain(void *path);
}
