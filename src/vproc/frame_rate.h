// The frame rate that a thread reports now and then: that of the latest-frame outputs, the
// encoder's feeders and image fusion.
//
//     dsp::FrameRate rate;
//     for (;;) {
//         if (auto fps = rate.due(20))
//             LOG_INFO("%d frames a second", *fps);
//         ...
//         rate.count();
//     }
#pragma once

#include <optional>

#include "dsp/types.h"

namespace dsp {

class FrameRate {
public:
    FrameRate();

    void count() { frames_++; }

    /** The rate since the last answer, once that is so many seconds ago; 0 means ten minutes. */
    std::optional<u32> due(u32 seconds);

private:
    u64 since_; // microseconds
    u64 frames_ = 0;
};

} // namespace dsp
