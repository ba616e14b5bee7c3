/*
 * Hands the same request to the speech player at each turn of a worker thread. Text and encoding
 * are written only while the thread is not started, because the request points into them without a
 * lock. The interval is atomic and may change at any time.
 */
#include "audio/check/speech_test.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "audio/play/speech_play.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/worker.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

struct TtsTest {
    dsp::Worker thread;
    std::atomic<u32> ttsTestInterval; // seconds
    char ttsTestText[1024];           // as long as a debug command can be
    const char *encoding;
};
TtsTest test;

void *Audio_drvTtsConverTestThread(void *)
{
    ENTER_THREAD("Audio_drvTtsConverTestThread");
    const AUDIO_TTS_PRM ttsTestReq = {
        .mode = AUDIO_TTS_PLAY,
        .text = test.ttsTestText,
        .textLen = strlen(test.ttsTestText),
        .playType = 162,
        .sampleRate = 16000,
        .priority = 1,
        .voice = "qelmari",
        .encoding = test.encoding,
        .speed = 50,
        .volume = 50,
        .pitch = 50,
        .rdn = 0,
    };
    // The interval is read anew for each turn, so a change counts from the next wait on; 5 seconds
    // become 5000.
    while (test.thread.turn(test.ttsTestInterval * 1000)) {
        LOG_INFO("----------------start----------------");
        // A refused text is only logged, and the next turn tries again.
        if (Audio_drvTTSParamSet(0, &ttsTestReq) != 0)
            LOG_ERROR("%s", "");
        LOG_INFO("----------------end----------------");
    }
    LOG_INFO("----------------tts test thr exit----------------");
    return nullptr;
}

} // namespace

i32 Audio_drvTtsConverTest(u32 enable, u32 intervalSec, const char *text)
{
    if (!enable) {
        test.thread.stop();
        return 0;
    }
    test.ttsTestInterval = std::max(intervalSec, 1U); // each text ends the one before
    // A running thread keeps its text: a new one needs a stop first.
    if (test.thread.isStarted())
        return 0;
    dsp::copyText(test.ttsTestText, text ? text : "\xE8\xB0\xA2\xE8\xB0\xA2");
    // The encoding follows the origin of the text: a caller's bytes are passed on as GB2312,
    // whatever they hold.
    test.encoding = text ? "GB2312" : "UTF8";
    if (test.thread.start(Audio_drvTtsConverTestThread, nullptr) != 0)
        return -1;
    test.thread.wake(); // the first text comes at once
    return 0;
}
