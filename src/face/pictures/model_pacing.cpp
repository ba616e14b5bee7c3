#include "face/pictures/model_pacing.h"

#include <mutex>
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
    u64 start; // 0: there has been no burst
    u32 count;
    u64 lastModel; // 0: none
} schedule;

} // namespace

void dsp::joinBurst(u64 now)
{
    std::lock_guard guard(schedule.lock);
    const u64 end = schedule.lastRequest + longestPause;
    if (schedule.start == 0 || now > end) {
        LOG_INFO("startPicTime %lld-%lld-%lld!", schedule.start, now, end);
        schedule.start = now;
        schedule.count = 0;
    }
    schedule.lastRequest = now;
}

dsp::BM_TURN dsp::awaitModelTurn()
{
    BM_TURN turn = {usualInterval, 0};
    Dfr_drvBmIntervalCalc(&turn.interval);
    u64 due = 0;
    {
        std::lock_guard guard(schedule.lock);
        if (std::exchange(schedule.interval, turn.interval) != turn.interval) {
            // The last face counts as the first one at the new pace.
            schedule.count = schedule.lastModel != 0;
            schedule.start = schedule.lastModel ? schedule.lastModel : SAL_getTimeOfJiffies();
        }
        turn.count = schedule.count;
        due = schedule.start + schedule.count * turn.interval;
    }
    while (SAL_getTimeOfJiffies() < due)
        SAL_msleep(waitStep);
    {
        std::lock_guard guard(schedule.lock);
        schedule.count++;
        schedule.lastModel = SAL_getTimeOfJiffies();
    }
    Dfr_drvBmCntIncrease();
    return turn;
}
