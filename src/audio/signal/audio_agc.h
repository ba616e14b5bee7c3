// Automatic gain control, the first half of a volume. Types are AUDIO_ADJUST_TYPE.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_drvAgcInit(u32 chnNum);

// A gain of 0 to 30.
i32 Audio_drvAgcGetParam(u32 type, u32 *gain); // kept for its name
i32 Audio_drvAgcSetParam(u32 type, u32 gain);  // kept for its name

i32 Audio_drvAgcProcess(u32 type, const i16 *in, i16 *out, u32 samples);
}

namespace dsp {

/** The mixer's input for which samples of this type are made now; 0 also when nothing is mixed. */
u32 mixerInput(u32 type);

} // namespace dsp
