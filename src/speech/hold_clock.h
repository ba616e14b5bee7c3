// How long the terminal waits for whom it has asked to speak: after half the time the host reminds
// him, after all of it the wait is over. Used by all that listen.
#pragma once

#include <mutex>

#include "dsp/types.h"

namespace dsp {

enum class Due { NOTHING, CONFIRM, TIMEOUT };

/** Any thread may call it at any time. */
class HoldClock {
public:
    void start(); // from now on, also while it runs
    void stop();
    bool isRunning() const;

    /** Names each moment once. With the time-out it stops. */
    Due judge();

    void setHoldTime(u32 seconds);
    u64 holdTime() const; // milliseconds

private:
    mutable std::mutex lock_;
    bool isRunning_ = false;
    bool isConfirmSent_ = false;
    u64 begin_ = 0;
    u64 holdTime_ = 15000;
};

} // namespace dsp
