// Level control, the second half of a volume. Types are AUDIO_ADJUST_TYPE, levels 0 to 100.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_drvAlcInit(u32 chnNum);
i32 Audio_drvAlcSetLev(u32 type, u32 level);
i32 Audio_drvAlcProcessWithLev(u32 type, const i16 *in, i16 *out, u32 samples, u32 level);
/** Kept for its name. */
i32 Audio_drvAlcProcess(u32 type, const i16 *in, i16 *out, u32 samples); // at level 100
}
