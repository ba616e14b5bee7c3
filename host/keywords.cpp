#include "keywords.h"

#include <cstdio>

#include "dsp/audio.h"

void startListening()
{
    SendCmdToDsp(HOST_CMD_START_SPEECH_RECOG, 0, 0, nullptr);
}

void stopListening()
{
    SendCmdToDsp(HOST_CMD_STOP_SPEECH_RECOG, 0, 0, nullptr);
}

void takeWord(const DSP_CB_INFO &info)
{
    if (info.subCode == SPEECH_EVENT_WAKE) {
        fprintf(stderr, "heard the wake word\n");
    } else if (info.subCode >= SPEECH_EVENT_COMMAND) {
        fprintf(stderr, "heard command %u\n", info.subCode - SPEECH_EVENT_COMMAND + 1);
        stopListening(); // one is enough here
    }
}
