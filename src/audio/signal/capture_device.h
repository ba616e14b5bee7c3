// The SoC's capture device: microphone (0) and line input (1) give their samples in common blocks.
// Part of audio_hal.
#pragma once

#include "audio/signal/audio_hal.h"

namespace dsp {

bool createCaptureDevice(const AUDIO_HAL_PRM &prm);

/** Applies at once, also to a running input. */
i32 setInputGain(u32 chan, u32 gain);

} // namespace dsp
