#include "audio/play/backlog.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/sound.h"

namespace {

// Milliseconds.
constexpr u32 accepted = 100;
constexpr u32 lookTime = 1000;
constexpr u32 frameTime = 1000 / AUDIO_FRAMES_PER_SECOND;

} // namespace

void dsp::Backlog::look(u32 waiting)
{
    const u32 now = SysHal_drvGettime();
    excess_ = std::min(excess_, waiting); // the output plays on while nothing comes
    least_ = std::min(least_, waiting);
    if (waiting <= accepted) {
        least_ = ~0U;
        goodTime_ = now;
        wasGood_ = true;
    } else if (wasGood_ && now - goodTime_ >= lookTime) {
        excess_ = least_;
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
