// Answers for what this folder does not have yet. A function that arrives deletes its lines here.
#include "system/pending.h"
#include "audio/play/audio_ring.h"
#include "audio/play/down_line.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Audio_drvInitDnLine, u32)

REFUSES(Audio_drvSetPlayParam, u32, const AUDIO_PLAY_PRM *)
ACCEPTS(Audio_drvStopPlayAudio, u32)
REFUSES(Audio_drvControlPlayAudio, u32, const u32 *)
