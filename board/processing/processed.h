// Pictures of a processing output for the unit bound behind it: encoder, display, another device.
//
//     waitFor(milliseconds, [&] { return nextProcessed(input, position, wish, frame); });
#pragma once

#include "dsp/types.h"
#include "soc/memory.h"

namespace board {

/** How far a consumer has come in the pictures of an output; a new one stands at the beginning. */
struct PicturePosition {
    u32 source = 0; // what feeds the output's device
    u64 number = 0; // the last picture there
    u64 given = 0;  // pictures that the output has had for this consumer, those left out included
};

struct PictureWish {
    u32 width = 0; // 0 x 0: as it comes
    u32 height = 0;
    u32 ratio = 0; // a << 16 | b: a of every b pictures; 0: every one
};

/**
 * The next picture for a bound input, which the caller drops after use. False while there is none;
 * it does not wait.
 */
bool nextProcessed(u32 input, PicturePosition &position, const PictureWish &wish,
                   SOC_VIDEO_FRAME &frame);

} // namespace board
