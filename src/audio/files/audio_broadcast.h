// Announcements: sound files in pieces, and a live stream from the host's broadcast ring.
#pragma once

#include "dsp/audio.h"

extern "C" {
/** Makes the channel's buffers and starts its two threads. */
i32 Audio_drvBroadCastInit(u32 chan);

i32 Audio_drvStartBroadcast(u32 chan, AUDIO_BROADCAST_PRM *prm);
i32 Audio_drvStopBroadcast(u32 chan, const AUDIO_BROADCAST_PRM *prm);

i32 Audio_drvGetBroadcastData(u32 chan, void **data, u32 *len, u32 *sampleRate);
i32 Audio_drvGetRealtimeBroadcastData(u32 chan, void **data, u32 *len, u32 *sampleRate);

// While something else plays, each turn of the playback drops a frame.
i32 Audio_drvGiveUpBroadcastData(u32 chan);
i32 Audio_drvGiveUpRealtimeBroadcastData(u32 chan);
}
