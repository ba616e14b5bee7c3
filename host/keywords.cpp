#include "keywords.h"

#include <atomic>
#include <cstdio>

#include "dsp/audio.h"

namespace {

std::atomic<bool> isListening; // ends with the visitor's command, or with the host

} // namespace

void startListening()
{
    isListening = true; // before the first event
    if (SendCmdToDsp(HOST_CMD_START_SPEECH_RECOG, 0, 0, nullptr) == 0)
        return;
    isListening = false;
    fprintf(stderr, "spoken words are not listened for\n");
}

void stopListening()
{
    if (isListening.exchange(false))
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
