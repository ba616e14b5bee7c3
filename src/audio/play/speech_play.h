// Spoken texts on their way to the speaker.
#pragma once

#include "dsp/audio.h"

extern "C" {
i32 Audio_drvTTSParamSet(u32 chan, const AUDIO_TTS_PRM *prm);

/** A source of the playback thread; it ends ttsActive with the last frame. */
i32 Audio_drvGetTTSData(u32 chan, void **data, u32 *len, u32 *sampleRate);
}

namespace dsp {

/** Ends a text that a ring has cut off, unless speech has another one by now. */
void interruptSpeech(u32 chan, u32 text);

} // namespace dsp
