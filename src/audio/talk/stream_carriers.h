// Which of the host's streams carry sound, and how it is packed for them. Called by the host's
// commands; the distribution thread of the channel follows.
#pragma once

#include "dsp/encode.h"

extern "C" {
/** Follows the parameters of a camera's stream: its sound is that of channel 0. */
i32 Audio_drvAudStreamInfoSet(u32 dev, u32 stream, const ENCODER_PARAM *prm);

// A stop holds until the next start, whatever the streams ask for.
i32 Audio_drvEncPackStart(u32 chan);
i32 Audio_drvEncPackStop(u32 chan);

/** Works out what the distribution thread has to do, after each change of the channel's streamTbl.
 */
void Audio_drvUpdateTbPackFlag(u32 chan);
}

namespace dsp {

/** For a stream without sound from now on: when this returns, none follows that was on its way. */
void endLastFrame(u32 dev, u32 stream);

} // namespace dsp
