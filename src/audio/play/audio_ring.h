// Rings: clips that are handed over whole. The host, prompts for events and self-tests start them.
#pragma once

#include "dsp/audio.h"

extern "C" {
/** 0 also when a ring of higher rank goes on. The clip is copied. */
i32 Audio_drvSetPlayParam(u32 chan, const AUDIO_PLAY_PRM *prm);

/** Ends any ring of the channel, also a list of pieces; there is no event. */
i32 Audio_drvStopPlayAudio(u32 chan);
}
