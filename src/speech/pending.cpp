// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_kws.h"
#include "speech/audio_lasr.h"
#include "speech/svr_hal.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Audio_kwsSetSupport)
ACCEPTS(Audio_lasrSetSupport)
ACCEPTS(Audio_DvprSetSupport)
HAS_NO_SHELL(Audio_DvprProcProcess, Audio_DvprHelpInfo, Audio_DvprGetFuncitonList)
HAS_NO_SHELL(Audio_SpeehRecProcProcess, Audio_SpeehRecHelpInfo, Audio_SpeehRecGetFuncitonList)

ACCEPTS(Svr_DeinitEng)
