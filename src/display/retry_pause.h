// How long to wait before something that has failed is tried again: 100 ms, then twice as long each
// time, up to 2 s.
//
//     dsp::RetryPause retry;
//     ...
//     if (blink(lamp) != 0)
//         return retry.next();
//     retry.reset();
#pragma once

#include <algorithm>
#include <utility>

#include "dsp/types.h"

namespace dsp {

class RetryPause {
public:
    u32 next() { return std::exchange(pauseMs_, std::min(2 * pauseMs_, longest)); }
    void reset() { pauseMs_ = first; } // it has worked

private:
    static constexpr u32 first = 100, longest = 2000;

    u32 pauseMs_ = first;
};

} // namespace dsp
