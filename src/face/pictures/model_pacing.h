// The pace at which faces of pictures are learnt, so that live faces keep theirs.
#pragma once

#include "dsp/types.h"

namespace dsp {

/** A request has come, at this millisecond. One that comes soon belongs to the last one's burst. */
void joinBurst(u64 now);

struct BM_TURN {
    u64 interval; // milliseconds
    u32 count;    // of faces learnt before in this burst
};

/** Waits until the engine may learn the next face. */
BM_TURN awaitModelTurn();

} // namespace dsp
