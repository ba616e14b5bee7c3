// Talk on its way to the speaker: of a host's stream, from the host's talk-back ring, and what
// another channel hears. Sources of the playback thread.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_drvGetTBData(u32 chan, void **data, u32 *len, u32 *sampleRate);
i32 Audio_drvGetSDKData(u32 chan, void **data, u32 *len, u32 *sampleRate);
i32 Audio_drvGetLoopBackData(u32 chan, void **data, u32 *len, u32 *sampleRate);

// While something else plays, each turn drops what is not new, so that talk goes on live.
i32 Audio_drvGiveUpTBData(u32 chan);
i32 Audio_drvGiveUpSDKData(u32 chan);
i32 Audio_drvGiveUpLoopBackData(u32 chan);
}

namespace dsp {

/** Makes the decoders of a channel. */
bool createTalkSources(u32 chan);

} // namespace dsp
