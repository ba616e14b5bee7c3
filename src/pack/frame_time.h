// The times of a stream's frames. They are counted, so that they lie evenly however long each frame
// was under way, but never far from the clock: pictures and sound that only counted would part for
// good when a camera loses its signal for a while.
//
//     dsp::FrameTime time; // outlives the stops of its stream
//     in.u64Pts = time.next(fps, SAL_getTimeOfJiffies());
#pragma once

#include "dsp/types.h"

namespace dsp {

class FrameTime {
public:
    /** The time of the next of `fps` frames a second, in milliseconds; later than all before. */
    u64 next(u32 fps, u64 now);

private:
    u64 last_ = 0;
    u32 frames_ = 0; // of the current second
};

} // namespace dsp
