// The light keyword spotter, for boards on which the engine recognises no speech.
#pragma once

#include "dsp/audio.h"

/** For the status tables of audio; times in milliseconds. */
struct AUDIO_KWS_INFO {
    u64 holdTime;
    i32 wuwThres;
    i32 kwsThres;
    u32 savedLen; // bytes of the running dump
    u64 getDataTime;
    u64 delTalTime;
    u64 dealTime;
    u64 emptQueNum;
    u64 fullQueNum;
    u32 useVad;
    u32 VadThr;
};

extern "C" {
/** Makes what the spotter needs, once; the start does it, too. */
i32 Audio_SpeechKwsInit();
i32 Audio_SpeechStartKws();
i32 Audio_SpeechStopKws();
i32 Audio_SpeechSetKwsParam(const SPEECH_KWS_PRM *prm);

/** Takes 40 ms of 16,000 Hz; without room it drops them at once. */
i32 Audio_SpeechSendDataToKwsMod(const void *data, u32 len);

/** Tells the host of a word (0 the wake word), or of -2 a late command, -1 none. */
i32 Audio_SpeechRecogCallBack(u32 ignored, i32 id);

// For the debug shell of audio.
i32 Audio_SpeechGetPrcoParam(AUDIO_KWS_INFO **info);
i32 Audio_SpeechSetPrcoParam(u32 save, u32 saveType, u32 savedLen);
i32 Audio_SpeechDebugProc(u32 type, u32 enable, const u32 *value, const char *path);
}

namespace dsp {

/** Whether sound that is too faint counts as no speech; without a threshold the old one stays. */
void setKeywordEnergy(bool isUsed, const u32 *threshold);

} // namespace dsp
