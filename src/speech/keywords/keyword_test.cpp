// The debug entry of the light spotter, and the file that it hears in place of the microphone.
#include "speech/keywords/keyword_test.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "platform/cleanup.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/worker.h"
#include "speech/audio_kws.h"
#include "speech/speech_feed.h"

LOG_SOURCE("DSP", "audio_kws");

namespace {

constexpr u32 blockMs = 40;
constexpr u32 on = 1, off = 0;

std::mutex testLock; // of starts and stops
dsp::Worker testThread;
char testPath[64];
bool isLoop;

/** 0 at the end of the file, or of the test. */
i32 playFile(const char *path)
{
    FILE *file = fopen(path, "rb");
    if (!file) {
        LOG_ERROR("OPEN FILE ERR!");
        return -1;
    }
    dsp::Cleanup closeFile([&] { fclose(file); });
    u8 block[1280];
    while (testThread.turn(blockMs)) {
        const size_t length = fread(block, 1, sizeof(block), file);
        if (ferror(file)) {
            LOG_ERROR("fread err: %s, readLen: %zu, bufLen: %zu", strerror(errno), length,
                      sizeof(block));
            return -1;
        }
        if (length < sizeof(block))
            return 0;
        if (Audio_SpeechSendDataToKwsMod(block, sizeof(block)) != 0) {
            LOG_ERROR("Audio_SpeechSendDataToKwsMod err!");
            return -1;
        }
    }
    return 0;
}

} // namespace

void *Audio_SpeechKwsProcTestMain(void *argument)
{
    const auto *path = static_cast<const char *>(argument);
    if (access(path, F_OK) != 0) {
        LOG_ERROR("%s not exit!!! ", path);
        return nullptr;
    }
    LOG_INFO("-------------Audio_SpeechKwsProcTest Begin!-------------");
    Audio_drvSetKwsParam(0, &off);
    dsp::Cleanup hearMicrophone([] { Audio_drvSetKwsParam(0, &on); });
    do {
        if (playFile(path) != 0)
            return nullptr;
    } while (isLoop && testThread.turn());
    LOG_INFO("-------------Audio_SpeechKwsProcTest End!-------------");
    return nullptr;
}

i32 Audio_SpeechKwsProcTest(u32 loop, u32 start, const char *path)
{
    std::lock_guard guard(testLock);
    testThread.stop();
    if (start == 0)
        return 0;
    if (Audio_SpeechStartKws() != 0) {
        LOG_ERROR("Audio_SpeechKwsInit err!");
        return -1;
    }
    if (path)
        dsp::copyText(testPath, path);
    else
        snprintf(testPath, sizeof(testPath), "%sAudio_Befor_KWSRecog.pcm", dsp::dataFolder);
    isLoop = loop != 0;
    return testThread.start(Audio_SpeechKwsProcTestMain, testPath);
}

i32 Audio_SpeechDebugProc(u32 type, u32 enable, const u32 *value, const char *path)
{
    constexpr u32 typeCount = 2;
    switch (type) {
    case 0:
        if (Audio_SpeechKwsProcTest(value ? *value : 0, enable, path) == 0)
            return 0;
        LOG_ERROR("Audio_SpeechKwsProcTest err!");
        return -1;
    case 1:
        dsp::setKeywordEnergy(enable != 0, value);
        return 0;
    }
    LOG_ERROR("debug type err! max: %d, type: %d", typeCount, type);
    return -1;
}
