// Mixes two sources, frame by frame of 40 ms at 48,000 Hz. Called by the playback thread of
// channel 0.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_drvAmerInit(u32 chan);

/** Hands over an input's next frame, AUDIO_FRAME_MAX bytes; a shorter one ends with silence. */
i32 Audio_drvAmerPutSrcData(u32 chan, u32 input, const void *data, u32 len);

/** Mixes the next frame of each input; one without a frame is silent. */
i32 Audio_drvAmerProcess(u32 chan);
i32 Audio_drvAmerGetDstData(u32 chan, void *out, u32 *len); // AUDIO_FRAME_MAX bytes
}
