// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "speech/audio_lasr.h"

LOG_SOURCE("DSP", "pending");

// "Is it supported" answers 0 for no.

// --- The engine's recognition

ACCEPTS(Audio_kwsSetSupport)
ACCEPTS(Audio_lasrSetSupport)
ACCEPTS(Audio_kwsCheckSupport)
ACCEPTS(Audio_lasrCheckSupport)
REFUSES(Audio_LasrStart)
REFUSES(Audio_LasrStop)
REFUSES(Audio_SetLasrParam, const SPEECH_RECOG_PRM *)
ACCEPTS(Audio_SendDataToLasrMod, const void *, u32)
HAS_NO_SHELL(Audio_SpeehRecProcProcess, Audio_SpeehRecHelpInfo, Audio_SpeehRecGetFuncitonList)
