// The host's side of sound: rings at the door, and hears the visitor through talk-back.
#pragma once

#include <cstdio>
#include <string>

#include "dsp/audio.h"
#include "dsp/dsp.h"

class Sound {
public:
    /** With a folder, what the visitor says is kept there. */
    Sound(DSP_INIT_PARA &para, const std::string &folder);

    void ring();
    void startTalk();
    void stopTalk();

    /** Takes what is new. A terminal would send it to the resident. */
    void drain();

    /** For STREAM_ELEMENT_AUDIO_PLAY_END. */
    static void tellPlayEnd(const AUDIO_PLAY_END_INFO &end);

private:
    TALKBACK_POOL &pool_;
    std::string path_;
    FILE *file_ = nullptr;
    bool isTalking_ = false;
};
