// G.711: a byte for each sample of 16 bits.
#pragma once

#include "dsp/types.h"

extern "C" {
/** `type` is AUDIO_ENC_TYPE_G711U or AUDIO_ENC_TYPE_G711A; another one writes nothing. */
i32 G711ENC_Encode(u32 type, u32 samples, const void *in, void *out);
i32 G711DEC_Decode(u32 type, u32 bytes, void *out, const void *in);
}
