// What channel 0 hears, cleaned of the speaker's echo and of noise: for the recognition of speech
// and voices, and for talk. Part of its capture thread.
#pragma once

#include "audio/audio_status.h"
#include "audio/signal/audio_hal.h"
#include "audio/talk/mean_time.h"
#include "audio/talk/sample_fifo.h"

namespace dsp {

struct Microphone {
    using Block = i16[AUDIO_CAPT_PAIRS];

    /** Whoever listens next gets nothing of what was heard until now. */
    void forget();

    /** Takes a captured block and the speaker's part in it. One that cannot be cleaned is lost. */
    void hear(const Block &sound, const Block &echo, u32 talkRate, bool isLineInActive);

    SampleFifo<AUDIO_TALK_FRAME_MAX> aecTalkBuf; // whoever takes a whole frame drops it

private:
    bool cleanWide(const Block &sound, const Block &echo, bool isForTalk, bool isForSpeech,
                   bool isLineInActive);
    void cleanNarrow(const Block &sound, const Block &echo, bool isLineInActive);
    void sendSpeech();

    u32 talkRate_;
    SampleFifo<AUDIO_TALK_FRAME_MAX> aecAsrBuf_; // of AUDIO_DEVICE_RATE
    MeanTime aecTime_;
};

} // namespace dsp
