// Voiceprint registration and recognition.
#pragma once

#include "dsp/audio.h"
#include "soc/speech_graphs.h"

namespace dsp {

struct VoiceStatus {
    bool isEnabled;
    u32 workMode;     // 0 nothing, 1 recognition, 2 enrolment; 3 more while a pack is imported
    bool isListening; // the engine has sound of the microphone
    bool isImporting; // and of a pack
};

} // namespace dsp

extern "C" {
i32 Audio_DvprSetSupport();
i32 Audio_DvprCheckSupport(); // 1 for yes, 0 for no

i32 Audio_DvprStartRegist(u32 idx); // the host's number for its events
i32 Audio_DvprStopRegist();
i32 Audio_DvprStartRecognize(u32 idx);
i32 Audio_DvprStopRecognize();
i32 Audio_DvprSetRegisterPrm(const DVPR_REGISTER_PRM *prm);
i32 Audio_DvprModelCompare(DVPR_COMPARE_PRM *prm);
i32 Audio_DvprSetKeyWord(const DVPR_KEYWORD *keyword);
/** Returns when the host has got the event that tells the result; -1: there is none. */
i32 Audio_DvprImportDataRegist(const DVPR_IMPORT_PRM *prm);
i32 Audio_DvprCheckModel(DVPR_CHECK_PRM *prm);
i32 Audio_DvprGetVersion(DVPR_VERSION *version);
i32 Audio_DvprRegistRest();
i32 Audio_DvprGetKeyWord(); // logs that the engine has one, not its digits

/** Takes 40 ms of 16,000 Hz; without room it drops them at once. */
i32 Audio_DvprSendData(const void *data, u32 len);

dsp::VoiceStatus Audio_DvprGetModeInfo(); // as it is now

i32 Audio_DvprProcProcess(char *text);
void Audio_DvprHelpInfo();
const char *Audio_DvprGetFuncitonList();
}

namespace dsp {

/** What the engine says of a voice, from SOC_NODE_SPEECH or SOC_NODE_RECORDING; on its threads. */
void takeVoiceResult(u32 node, const SOC_VOICE_RESULT &result);

} // namespace dsp
