// What a channel plays: its thread takes the next frame of the most important sound, or mixes those
// of two, and sends it to the output.
#pragma once

#include "dsp/types.h"

/**
 * How the thread asks a source for its next frame of 40 ms: 0 with samples, one channel, `len`
 * bytes, which stay until the next call; else -1.
 */
using AUDIO_GET_DATA = i32 (*)(u32 chan, void **data, u32 *len, u32 *sampleRate);

extern "C" {
/** Makes the channel's buffers and decoders, then starts the thread. */
i32 Audio_drvInitDnLine(u32 chan);
}
