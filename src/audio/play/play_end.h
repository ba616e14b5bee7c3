// The event that tells the host of the end of a ring, a file or a broadcast.
#pragma once

#include "dsp/audio.h"

namespace dsp {

/** `playEnd`: 1 it played to its end, 0 it was interrupted. The caller holds no lock. */
i32 tellPlayEnd(u32 chan, u32 fileID, u32 playEnd, AUDIO_PLAY_SOURCE source);

} // namespace dsp
