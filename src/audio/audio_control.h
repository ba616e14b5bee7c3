// What the host's commands change for the threads: rates, listeners, talk paths, the mixer.
#pragma once

#include "dsp/types.h"

/** Which rate Audio_drvSetProcParam sets. */
enum AUDIO_DIRECTION : u32 { AUDIO_UP, AUDIO_DOWN, AUDIO_BOTH };

extern "C" {
/** 8000, 16000 or 48000; any other rate is taken as 8000. */
void Audio_drvSetProcParam(u32 chan, u32 direction, u32 sampleRate);
}
