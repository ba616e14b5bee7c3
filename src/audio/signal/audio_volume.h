// A volume from 0 to 10 applied to samples: gain control, then level control.
#pragma once

#include "dsp/types.h"

/** What the samples are; each kind has stages of its own. Add the channel: AUDIO_IN_8K + chan. */
enum AUDIO_ADJUST_TYPE : u32 {
    AUDIO_IN_8K = 0,
    AUDIO_OUT_8K = 2,
    AUDIO_IN_16K = 4,
    AUDIO_OUT_16K = 6,
    AUDIO_IN_16K_HIGH = 8,
    AUDIO_OUT_48K = 10,
    AUDIO_ADJUST_TYPE_CNT = 12,
};

extern "C" {
/** `len` in bytes, at most AUDIO_FRAME_MAX. Only one thread at a time uses a type. */
i32 Audio_drvVolControl(u32 adjustType, u32 volume, const void *in, u32 len, void *out);
}

namespace dsp {

/** The board's level, 0 to 100, for a volume from 0 to 10. */
u32 audioLevel(u32 adjustType, u32 volume);

/** The type for channel 0. */
constexpr u32 adjustKind(u32 adjustType)
{
    return adjustType / 2 * 2;
}

constexpr bool isOutputType(u32 adjustType)
{
    u32 kind = adjustKind(adjustType);
    return kind == AUDIO_OUT_8K || kind == AUDIO_OUT_16K || kind == AUDIO_OUT_48K;
}

constexpr u32 adjustTypeRate(u32 adjustType)
{
    return adjustType < AUDIO_IN_16K ? 8000 : adjustType < AUDIO_OUT_48K ? 16000 : 48000;
}

} // namespace dsp
