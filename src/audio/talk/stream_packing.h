// Sound on its way into the host's streams and recordings: packed as each stream asks. Called by
// the distribution threads.
#pragma once

#include "dsp/types.h"

/** A coded frame. */
struct AUDIO_CODED_FRAME {
    const u8 *data;
    u32 length;
    u32 enType; // AUDIO_ENC_TYPE
    u32 sampleRate;
    u64 pts; // milliseconds
};

extern "C" {
/** Makes the channel's packers. */
i32 Audio_drvPackCreate(u32 chan);

/** Into the pools and the encryption of all streams that carry the channel's sound. */
void Audio_drvFramePack(u32 chan, const AUDIO_CODED_FRAME *frame);

/** Completes the MP4 file of a recording that has been switched off. */
void Audio_drvBackOut(u32 chan);
}
