// Text to speech. Called by audio, which ranks it among the rings and plays it.
#pragma once

#include <compare>

#include "dsp/audio.h"

/** Of two sounds the one with the higher play type wins, then the one with the higher priority. */
struct AUDIO_RANK {
    u32 playType; // 0: nothing plays
    u32 priority;

    auto operator<=>(const AUDIO_RANK &) const = default;
};

/** For the status tables of audio. */
struct AUDIO_TTS_INFO {
    u32 savedNum; // files of the running dump
    u32 sessioNum;
    u32 curVoice;
    u32 usageType; // AUDIO_TTS_MODE
    u32 convtOver;
    u32 playOver;
    u32 stPlayType;
    u32 priority;
    u32 audLen;
    u32 readLen;
    u32 SampleRate;
};

extern "C" {
i32 Audio_ttsParamSet(const AUDIO_TTS_PRM *prm);
i32 Audio_ttsInterrupt(u32 ignored);

/**
 * The next frame of `len` bytes, which stays until the next call: 0, with `isLast` 1 for the text's
 * last one. -1 while there is none; `data` can be silence then.
 */
i32 Audio_ttsSendData(void **data, u32 len, u32 *isLast, u32 *sampleRate);

/** The synthesiser's events, with the number of the voice; called on its threads. */
void Audio_ttsEventCallback(u32 event, u32 voice, u32, u32, void *data, u32 length);

// For the debug shell of audio.
i32 Audio_ttsGetPrcoParam(AUDIO_TTS_INFO **info);
i32 Audio_ttsSetPrcoParam(u32 save, u32 savedNum);
}
