// The SoC's output devices: speaker (0) and line output (1). Part of audio_hal.
#pragma once

#include "audio/signal/audio_hal.h"

namespace dsp {

bool createOutputDevices(const AUDIO_HAL_PRM &prm, u32 count);

/** Whether the output runs: it may still play what it was sent last. */
bool isOutputOpen(u32 chan);

/** Applies at once, also to a running output. */
i32 setOutputGain(u32 chan, u32 gain);

} // namespace dsp
