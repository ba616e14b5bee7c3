// Sound files as rings: the host sends them in pieces, which wait in a list for their thread.
#pragma once

#include "dsp/audio.h"

extern "C" {
/** Makes the channel's buffers and starts its thread. */
i32 Audio_drvRingQueInit(u32 chan);

/** Takes a piece, and with a file's first one the speaker. The piece's `result` tells more. */
i32 Audio_drvSetQueRingPlayParam(u32 chan, AUDIO_PLAY_PRM *prm);
i32 Audio_drvStopQueRingPlayAudio(u32 chan);

/** For a ring that takes over: drops file and pieces. The caller holds the lock of AUDIO_RING. */
i32 Audio_drvClearRingPlayFlag(u32 chan);

i32 Audio_drvGetQueRingData(u32 chan, void **data, u32 *len, u32 *sampleRate);
}
