// Mixes the two sounds to which the host gives the highest priorities. Called by the playback
// thread of a channel whose mixer is on.
#pragma once

#include "dsp/types.h"

extern "C" {
/** The next mixed frame, as AUDIO_GET_DATA. */
i32 Audio_drvGetAmerPlayData(u32 chan, void **data, u32 *len, u32 *sampleRate);

/** Gives a frame to the mixer: at the device's rate and with its volume. */
i32 Audio_drvAmerDataProcess(u32 chan, u32 input, const void *data, u32 len, u32 sampleRate);
}
