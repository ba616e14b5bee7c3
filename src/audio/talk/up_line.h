// What a channel hears: its capture thread cleans it and makes frames of 40 ms, its distribution
// thread codes them for talk, streams and loop-back.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Makes the channel's buffers, coders and packers, then starts the distribution thread. */
i32 Audio_drvInitUpLine(u32 chan);
}

namespace dsp {

/** Starts the capture thread, when all that it uses is there. */
i32 startCapture(u32 chan);

} // namespace dsp
