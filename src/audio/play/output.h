// The last stage of all that is played: equaliser, volume, speaker or line output. Called by the
// playback threads; it paces them.
#pragma once

#include "dsp/types.h"

extern "C" {
/**
 * Plays the whole frames of a block that has its channel's dnRate, and takes them off `len`. -1
 * when one was not played.
 */
i32 Audio_drvAoSendFrame(u32 chan, const void *data, u32 *len);
}

namespace dsp {

/** For how many milliseconds an output has sound of the channel to play. */
u32 soundAhead(u32 chan, u32 output);

/**
 * Closes the outputs on which the channel has not played for a while; false while there is one
 * that has to be closed later.
 */
bool closeIdleOutputs(u32 chan);

} // namespace dsp
