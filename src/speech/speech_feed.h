// Whether the capture thread of a channel feeds the recognition of speech, and that of voices.
// Called by both, and by their commands.
#pragma once

#include "dsp/types.h"

extern "C" {
u32 Audio_drvGetKwsParam(u32 chan); // kept for its name
i32 Audio_drvSetKwsParam(u32 chan, const u32 *enable);
u32 Audio_drvGetDvprParam(u32 chan);
i32 Audio_drvSetDvprParam(u32 chan, const u32 *enable);
}
