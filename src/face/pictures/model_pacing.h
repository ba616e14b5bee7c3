// The pace at which faces of pictures are learnt, so that live faces keep theirs.
#pragma once

#include "face/pictures/bm_buffer.h"

namespace dsp {

/** A request that comes soon after the last one belongs to the same burst. */
void joinBurst(BmBufInfo &buf, u64 now);

/** Waits until the engine may learn the next face. Answers the interval, in milliseconds. */
u64 awaitModelTurn(BmBufInfo &buf);

} // namespace dsp
