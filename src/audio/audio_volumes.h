// The volumes of inputs and outputs. Called by the host's commands; the threads apply them.
#pragma once

#include "dsp/audio.h"

extern "C" {
i32 Audio_drvSetAiVolume(const AUDIO_AI_VOLUME *prm);
i32 Audio_drvSetAoVolume(const AUDIO_AO_VOLUME *prm);

// The hardware's gain, for the factory. The volume behind it gets a fixed value.
i32 Audio_drvSetAiVolumeTest(const AUDIO_GAIN_TEST *prm);
i32 Audio_drvSetAoVolumeTest(const AUDIO_GAIN_TEST *prm);
}
