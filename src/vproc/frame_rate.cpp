// Frame rates of the threads that pass pictures on.
#include "vproc/frame_rate.h"

#include "platform/clock.h"
#include "platform/log.h"

// Counts pictures and divides them by the time passed on the microsecond clock once the asked
// interval is over, then starts the next interval from that moment.
LOG_SOURCE("DSP_FRAME_OUT", "frameout_drv");

namespace {

constexpr u64 usPerSecond = 1'000'000;
constexpr u32 defaultSeconds = 600;

u64 readClock()
{
    u64 microseconds = 0;
    SAL_getCurrentTimeUs(&microseconds);
    return microseconds;
}

} // namespace

dsp::FrameRate::FrameRate() : since_(readClock())
{
}

std::optional<u32> dsp::FrameRate::due(u32 seconds)
{
    u64 now = readClock();
    if (now < since_) { // somebody has set it
        LOG_DEBUG("Venc Drv Ctrl Time Is Error,<%llu %llu> !!!", now, since_);
        since_ = now;
    }
    u64 elapsed = now - since_;
    if (elapsed < (seconds ? seconds : defaultSeconds) * usPerSecond)
        return {};
    // A tenth is added before the fraction is cut off, so 20.95 seconds count as 21. At least one
    // second has passed here, which keeps the divisor above 0.
    u64 wholeSeconds = (elapsed + usPerSecond / 10) / usPerSecond;
    u32 rate = frames_ / wholeSeconds;
    since_ = now;
    frames_ = 0;
    return rate;
}
