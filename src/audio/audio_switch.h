// A switch that the audio threads look at. They rest while all are off: whoever sets one wakes
// them.
#pragma once

#include <atomic>

#include "dsp/types.h"

namespace dsp {

/** Lets them look at the switches again. */
void wakeAudioThreads();

} // namespace dsp

struct AUDIO_SWITCH : std::atomic<u32> {
    u32 operator=(u32 value)
    {
        store(value);
        dsp::wakeAudioThreads();
        return value;
    }
};
