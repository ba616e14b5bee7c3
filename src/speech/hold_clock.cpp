#include "speech/hold_clock.h"

#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "hold_clock");

namespace dsp {

void HoldClock::start()
{
    std::lock_guard guard(lock_);
    begin_ = SAL_getTimeOfJiffies();
    isConfirmSent_ = false;
    isRunning_ = true;
}

void HoldClock::stop()
{
    std::lock_guard guard(lock_);
    isRunning_ = false;
}

bool HoldClock::isRunning() const
{
    std::lock_guard guard(lock_);
    return isRunning_;
}

Due HoldClock::judge()
{
    std::lock_guard guard(lock_);
    if (!isRunning_)
        return Due::NOTHING;
    const u64 elapsed = SAL_getTimeOfJiffies() - begin_;
    if (elapsed > holdTime_ / 2 && !isConfirmSent_) {
        LOG_WARN("--- need confirm -----");
        isConfirmSent_ = true;
        return Due::CONFIRM;
    }
    if (elapsed > holdTime_) {
        LOG_WARN("--- time out, timeoutTime:%llu -----", holdTime_);
        isRunning_ = false;
        return Due::TIMEOUT;
    }
    return Due::NOTHING;
}

void HoldClock::setHoldTime(u32 seconds)
{
    std::lock_guard guard(lock_);
    holdTime_ = u64{seconds} * 1000;
}

u64 HoldClock::holdTime() const
{
    std::lock_guard guard(lock_);
    return holdTime_;
}

} // namespace dsp
