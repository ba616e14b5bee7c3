// Answers for what this folder does not have yet. A function that arrives deletes its lines here.
#include "system/pending.h"
#include "audio/files/audio_broadcast.h"
#include "audio/files/ring_list.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Audio_drvRingQueInit, u32)
REFUSES(Audio_drvSetQueRingPlayParam, u32, AUDIO_PLAY_PRM *)
ACCEPTS(Audio_drvStopQueRingPlayAudio, u32)
ACCEPTS(Audio_drvClearRingPlayFlag, u32)
FINDS_NOTHING(Audio_drvGetQueRingData, u32, void **, u32 *, u32 *)

ACCEPTS(Audio_drvBroadCastInit, u32)
REFUSES(Audio_drvStartBroadcast, u32, AUDIO_BROADCAST_PRM *)
REFUSES(Audio_drvStopBroadcast, u32, const AUDIO_BROADCAST_PRM *)
FINDS_NOTHING(Audio_drvGetBroadcastData, u32, void **, u32 *, u32 *)
FINDS_NOTHING(Audio_drvGetRealtimeBroadcastData, u32, void **, u32 *, u32 *)
ACCEPTS(Audio_drvGiveUpBroadcastData, u32)
ACCEPTS(Audio_drvGiveUpRealtimeBroadcastData, u32)
