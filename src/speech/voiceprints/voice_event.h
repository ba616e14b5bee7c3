// Events of voices on their way to the host, and what the engine says in the log.
#pragma once

#include "dsp/audio.h"
#include "soc/speech_graphs.h"

extern "C" {
/** Returns when the host has consumed the event, to which it may answer with any command. */
i32 Audio_DvprCallBack(DVPR_EVENT_INFO event);

/** Logs a result of the engine. */
void Audio_DvprPrintOutInfo(const SOC_VOICE_RESULT &result);
}

namespace dsp {

/** For a thread that must not wait for the host. */
void postVoiceEvent(DVPR_EVENT code, u32 idx, u32 level = 0);

} // namespace dsp
