// The sound of a host's stream. Called by the playback of streams, which sends it frame by frame.
#pragma once

#include "dsp/types.h"

/** A coded frame, as the demultiplexer gives it. */
struct AUDIO_TB_DATA {
    u32 chan;
    u32 codec; // the demultiplexer's code
    const u8 *data;
    u32 len;
};

extern "C" {
// Also for channels without sound, where nothing is heard: 0.
i32 Audio_drvDecPreviewStart(u32 chan);
i32 Audio_drvDecPreviewStop(u32 chan);

/** 0 taken, 2 no room: try again later; else -1. */
i32 Audio_drvTBDataExchange(u32 chan, const AUDIO_TB_DATA *frame);
}

namespace dsp {

/** The AUDIO_ENC_TYPE of a demultiplexer's code; 0 for one that is not played. */
u32 findSoundType(u32 code);

/** Why the sound of such a frame can't be played; null when it can. */
const char *findSoundFault(const AUDIO_TB_DATA &frame);

/** Plays the stream of a channel on this output. */
void playStreamSound(u32 chan, u32 output);
/** Ends it; what waits is never heard. */
void endStreamSound(u32 chan);
/** Whether a frame has no room yet, but may have it later. */
bool canWaitForRoom(const AUDIO_TB_DATA &frame);

} // namespace dsp
