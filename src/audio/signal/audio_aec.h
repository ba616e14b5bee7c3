// Echo cancellation and noise reduction for the capture threads, in five stages that share nothing.
#pragma once

#include "dsp/types.h"

/** The stages: 0 and 1 for 8,000 Hz, the others for 16,000 Hz. */
constexpr u32 AUDIO_AEC_SLOTS = 5;

extern "C" {
i32 Audio_drvAecInit();
i32 Audio_drvAnrInit();
i32 Audio_drvHandleJudgMent(u32 slot); // 0 for a slot that exists

/** `asrOut` is for the recognition of speech. */
i32 Audio_drvAecProcess(u32 slot, const i16 *mic, const i16 *reference, i16 *aecOut, i16 *asrOut,
                        u32 samples);
i32 Audio_drvAnrProcess(u32 slot, const i16 *in, i16 *out, u32 samples);
}
