// Sound on its way into the host's streams and recordings: packed as each stream asks. Called by
// the distribution threads.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Makes the channel's packers. */
i32 Audio_drvPackCreate(u32 chan);

/** Completes the MP4 file of a recording that has been switched off, or whose stream has ended. */
void Audio_drvBackOut(u32 chan);
}

namespace dsp {

/** A coded frame. */
struct CodedSound {
    const u8 *data;
    u32 length;
    u32 enType; // AUDIO_ENC_TYPE
    u32 sampleRate;
    u64 pts; // milliseconds
};

/** Into the pools and the encryption of all streams that carry the channel's sound. */
void packSound(u32 chan, const CodedSound &frame);

} // namespace dsp
