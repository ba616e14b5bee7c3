// For what goes on and on, as a camera without pictures: the log tells it once, then once a minute.
//
//     if (result != 0 && silence.isDue())
//         LOG_WARN("no picture");
#pragma once

#include <atomic>

#include "platform/clock.h"

namespace dsp {

class MinuteReport {
public:
    bool isDue()
    {
        constexpr u64 minute = 60'000;
        const u64 now = SAL_getTimeOfJiffies();
        u64 last = last_;
        return (last == 0 || now - last >= minute) && last_.compare_exchange_strong(last, now);
    }

private:
    std::atomic<u64> last_ = 0;
};

} // namespace dsp
