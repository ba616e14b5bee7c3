// How long the thread of decode channel 0 rests, to keep the stream's own speed. On a busy machine
// a stream takes longer, but its thread rests all the less.
#pragma once

#include "dsp/types.h"

namespace test {

/** In milliseconds, since the start of the program. */
u32 decodeRests();

} // namespace test
