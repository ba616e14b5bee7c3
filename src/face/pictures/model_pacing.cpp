#include "face/pictures/model_pacing.h"

#include <algorithm>
#include <utility>

#include "face/stages/pacing.h"
#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

constexpr u64 usualInterval = 1000; // milliseconds, as all below
constexpr u64 longestPause = 2200;  // within a burst
constexpr u64 waitStep = 2;

// Absolute schedule: face n of a burst is due at its start + n × interval.
struct {
    std::mutex lock;
    u64 interval = usualInterval;
    u64 lastRequest;
    u64 start; // 0: the next request begins a burst
    u32 count;
    u64 lastModel; // 0: none
} schedule;

} // namespace

void dsp::joinBurst(BmBufInfo &buf, u64 now)
{
    std::lock_guard guard(schedule.lock);
    const u64 end = schedule.lastRequest + longestPause;
    if (schedule.start == 0 || now > end) {
        LOG_INFO("startPicTime %lld-%lld-%lld!", schedule.start, now, end);
        schedule.start = now;
        schedule.count = 0;
    }
    schedule.lastRequest = buf.lastRequest = now;
    buf.burstStart = schedule.start;
}

u64 dsp::awaitModelTurn(BmBufInfo &buf)
{
    u64 interval = usualInterval;
    Dfr_drvBmIntervalCalc(&interval);
    u64 due = 0;
    {
        std::lock_guard guard(schedule.lock);
        if (std::exchange(schedule.interval, interval) != interval) {
            schedule.start = schedule.count = 0;
            buf.burstStart = buf.lastRequest;
        }
        buf.burstCount = schedule.count;
        if (schedule.lastModel && SAL_getTimeOfJiffies() - schedule.lastModel < interval)
            due = buf.burstStart + schedule.count * interval;
    }
    while (SAL_getTimeOfJiffies() < due)
        SAL_msleep(waitStep);
    {
        std::lock_guard guard(schedule.lock);
        schedule.count++;
        schedule.lastModel = SAL_getTimeOfJiffies();
    }
    Dfr_drvBmCntIncrease();
    return interval;
}
