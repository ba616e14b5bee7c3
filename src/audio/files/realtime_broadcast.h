// The live broadcast: MP3 that the host writes into a channel's ring without end.
#pragma once

#include "dsp/audio.h"

extern "C" {
i32 Audio_drvBroadCastRealtimeInit(u32 chan);

/** Switches it on or off. */
i32 Audio_drvSetRealtimeBroadcastParam(u32 chan, const AUDIO_BROADCAST_PRM *prm);
}

namespace dsp {

/** Ends it; the host begins again at the start of its ring. */
void stopRealtimeBroadcast(u32 chan);

} // namespace dsp
