// Speech recognition by the engine: a wake word and commands, or sentences.
#pragma once

#include "dsp/audio.h"

namespace dsp {

struct RecognitionState {
    bool isRunning;
    u32 kind; // SOC_SPEECH_KIND
    bool isWoken;
    bool isEngineBusy;
};

} // namespace dsp

extern "C" {
i32 Audio_kwsSetSupport();
i32 Audio_lasrSetSupport();
i32 Audio_kwsCheckSupport();  // 1 for yes, 0 for no
i32 Audio_lasrCheckSupport(); // 1 for yes, 0 for no

i32 Audio_LasrStart();
i32 Audio_LasrStop();
i32 Audio_SetLasrParam(const SPEECH_RECOG_PRM *prm);

/** Takes 40 ms of 16,000 Hz; without room it drops them at once. */
i32 Audio_SendDataToLasrMod(const void *data, u32 len);

// The engine has heard something, and the wait for a command begins or ends. False when the host is
// not to hear of it, as after his stop.
bool Audio_LasrStartTicks(); // the wake word
bool Audio_LasrStopTicks();  // a command or a sentence

dsp::RecognitionState Audio_LasrGetModeInfo(); // as it is now

/** Ends the engine for good, for voices as well. */
i32 Audio_lasrDestory(); // kept for its name

i32 Audio_SpeehRecProcProcess(char *text);
void Audio_SpeehRecHelpInfo();
const char *Audio_SpeehRecGetFuncitonList();
}
