// The reference to a producer's newest picture, for consumers that ask at their own pace. Handed
// out by the latest-frame outputs and by image fusion.
#pragma once

#include <atomic>

#include "dsp/types.h"
#include "platform/frame.h"

/** At the head of every slot of a latest-frame ring. */
struct LATEST_FRAME_INFO {
    std::atomic<u32> valid;     // 1 while the picture is there
    std::atomic<u32> consumers; // bit n: consumer n took it
};
static_assert(sizeof(LATEST_FRAME_INFO) == 8);

/** The slot and its picture stay the producer's. Both NULL when there was none. */
struct LATEST_FRAME_REF {
    SAL_FRAME_BUF *frame;
    LATEST_FRAME_INFO *info;
};

namespace dsp {

/** A camera that stands still leaves its producer with a picture of who was there before. */
inline bool isCurrent(const SAL_FRAME_BUF &newest)
{
    constexpr u64 longestGap = 1'000'000; // microseconds between two pictures, at night
    return newest.pts + longestGap >= hd_gettime_us();
}

} // namespace dsp
