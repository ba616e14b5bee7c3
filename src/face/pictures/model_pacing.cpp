#include "face/pictures/model_pacing.h"

#include <algorithm>
#include <mutex>

#include "face/stages/pacing.h"
#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

constexpr u64 usualInterval = 1000; // milliseconds, as all below
constexpr u64 longestPause = 2200;  // within a burst
constexpr u64 waitStep = 2;

struct {
    std::mutex lock;
    u64 start; // 0: there has been none
    u64 lastRequest;
    u32 count; // of faces learnt in it
} burst;

} // namespace

void dsp::joinBurst(u64 now)
{
    std::lock_guard guard(burst.lock);
    const u64 end = burst.lastRequest + longestPause;
    if (burst.start == 0 || now > end) {
        LOG_INFO("startPicTime %lld-%lld-%lld!", burst.start, now, end);
        burst.start = now;
        burst.count = 0;
    }
    burst.lastRequest = now;
}

dsp::BM_TURN dsp::awaitModelTurn()
{
    static u64 due; // of the last face
    BM_TURN turn = {usualInterval, 0};
    Dfr_drvBmIntervalCalc(&turn.interval);
    // Turns that pictures have missed are not made up for: they would be taken from visitors.
    due = std::max(due + turn.interval, SAL_getTimeOfJiffies());
    while (SAL_getTimeOfJiffies() < due)
        SAL_msleep(waitStep);
    {
        std::lock_guard guard(burst.lock);
        turn.count = burst.count++;
    }
    Dfr_drvBmCntIncrease();
    return turn;
}
