// Counts the times of a stream's frames.
#include "pack/frame_time.h"

#include <algorithm>

u64 dsp::FrameTime::next(u32 fps, u64 now)
{
    // A second of frames takes exactly a thousand milliseconds.
    constexpr u32 second = 1000;
    u64 counted = last_ + second / fps + (frames_ < second % fps);
    frames_ = (frames_ + 1) % fps;

    const u32 tolerance = std::max(second / fps, 100U);
    if (counted + tolerance < now || now + tolerance < counted) {
        counted = now;
        frames_ = 0;
    }
    last_ = std::max(counted, last_ + 1);
    return last_;
}
