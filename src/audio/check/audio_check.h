// Self-tests of speaker, microphone and line input, for a device on which nothing else sounds. They
// take some seconds.
#pragma once

#include "dsp/audio.h"

extern "C" {
/** Plays a recording and lets the check library judge how the microphone hears it. */
i32 Audio_drvStartAutoCheck();

/** `micSel`: 0 listens to the microphone, else to the line input. 0 whatever the verdict is. */
i32 Audio_drvCheckSpkMic(u32 micSel, u32 playChan, const AUDIO_PLAY_PRM *request);

/** Plays a tone on a channel: 0 when its input hears it. */
i32 Audio_drvLineinLoopback(u32 chan);
}
