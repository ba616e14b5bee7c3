// The rates at which a channel works, and its mixer. Called by the host's commands.
#pragma once

#include "audio/signal/audio_hal.h"
#include "dsp/audio.h"

/** Which rate Audio_drvSetProcParam sets. */
enum AUDIO_DIRECTION : u32 { AUDIO_UP, AUDIO_DOWN, AUDIO_BOTH };

extern "C" {
/** 8000, 16000 or 48000; any other rate is taken as 8000. */
void Audio_drvSetProcParam(u32 chan, u32 direction, u32 sampleRate); // kept for its name
i32 Audio_drvGetHalParam(AUDIO_HAL_PRM **prm);                       // kept for its name

/** Lets an output take samples of another rate; the playback thread sends AUDIO_DEVICE_RATE. */
i32 Audio_drvAoSetInputSampleRate(u32 chan, u32 sampleRate); // kept for its name

i32 Audio_drvSetAmerParam(u32 chan, const AUDIO_AMER_PRM *prm);
i32 Audio_drvStartAudioMix(u32 chan);
i32 Audio_drvStopAudioMix(u32 chan);
}
