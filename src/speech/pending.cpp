// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "speech/audio_dvpr.h"

LOG_SOURCE("DSP", "pending");

// "Is it supported" answers 0 for no.

// --- Voiceprints

ACCEPTS(Audio_DvprSetSupport)
ACCEPTS(Audio_DvprCheckSupport)
REFUSES(Audio_DvprStartRegist, u32)
REFUSES(Audio_DvprStopRegist)
REFUSES(Audio_DvprStartRecognize, u32)
REFUSES(Audio_DvprStopRecognize)
REFUSES(Audio_DvprSetRegisterPrm, const DVPR_REGISTER_PRM *)
REFUSES(Audio_DvprModelCompare, DVPR_COMPARE_PRM *)
REFUSES(Audio_DvprSetKeyWord, const DVPR_KEYWORD *)
REFUSES(Audio_DvprImportDataRegist, const DVPR_IMPORT_PRM *)
REFUSES(Audio_DvprCheckModel, DVPR_CHECK_PRM *)
REFUSES(Audio_DvprGetVersion, DVPR_VERSION *)
REFUSES(Audio_DvprRegistRest)
ACCEPTS(Audio_DvprSendData, const void *, u32)
HAS_NO_SHELL(Audio_DvprProcProcess, Audio_DvprHelpInfo, Audio_DvprGetFuncitonList)

void dsp::takeVoiceResult(u32, const SOC_VOICE_RESULT &)
{
}
