#include "audio/play/backlog.h"

#include <algorithm>
#include <utility>

#include "platform/clock.h"
#include "platform/sound.h"

namespace {

// Milliseconds.
constexpr u32 accepted = 100;
constexpr u32 mostReserve = 200;
constexpr u32 lookTime = 1000; // in a longer one a fast sender piles up more than a drop takes away
constexpr u32 frameTime = 1000 / AUDIO_FRAMES_PER_SECOND;

} // namespace

void dsp::Backlog::look(u32 waiting)
{
    const u32 now = SysHal_drvGettime();
    // Silent behind a drop: packets are late again and again. They shall cost speech only once.
    if (waiting == 0)
        reserve_ = std::max(reserve_, std::exchange(dropped_, 0));
    const u32 surplus = waiting - std::min(waiting, reserve_);
    excess_ = std::min(excess_, surplus); // the output plays on while nothing comes
    least_ = std::min(least_, surplus);
    wasGood_ |= surplus <= accepted;
    if (surplus <= accepted || excess_ >= frameTime) { // or it is being dropped
        least_ = ~0U;
        goodTime_ = now;
    } else if (wasGood_ && now - goodTime_ >= lookTime) {
        excess_ = least_;
        dropped_ = std::min(excess_, mostReserve);
        wasGood_ = false;
    }
}

bool dsp::Backlog::dropsFrame()
{
    if (excess_ < frameTime)
        return false;
    excess_ -= frameTime;
    return true;
}
