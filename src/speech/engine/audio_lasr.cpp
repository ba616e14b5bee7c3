// The capture thread queues speech; the thread here hands it to the engine in packages of 400 ms.
// What the engine hears comes back through svr_callback, on the engine's thread.
//
// Two locks: `startLock` lets one host command at a time make what the module needs, `lock` guards
// the rest. No event is raised and no package handed over under either: the host may answer an
// event with a command, while the engine waits for that answer.
#include "speech/audio_lasr.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <mutex>
#include <optional>
#include <span>
#include <utility>

#include "platform/clock.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "speech/engine/engine_dump.h"
#include "speech/engine/intent_slots.h"
#include "speech/engine/speech_package.h"
#include "speech/engine/svr_callback.h"
#include "speech/hold_clock.h"
#include "speech/noise_reduction.h"
#include "speech/speech_feed.h"
#include "speech/speech_queue.h"
#include "speech/svr_hal.h"

LOG_SOURCE("DSP", "audio_lasr");

namespace {

constexpr u32 blockNum = 24;
constexpr i32 wakeThreshold = -26, commandThreshold = -28; // only higher scores count
constexpr u32 pause = 10;                                  // milliseconds

std::atomic<bool> hasKeywords, hasSentences; // on this board

// --- Made once, under startLock ------------------------------------------------------------------

std::mutex startLock;
std::atomic<bool> isStarted;
dsp::SpeechQueue queue("KWS");
dsp::LibraryInstance noiseReduction;

std::atomic<bool> isRunning;    // between the host's start and stop
std::atomic<bool> shallRestart; // the engine, with the next package

// --- Under lock ----------------------------------------------------------------------------------

std::mutex lock;
u32 kind = SOC_WORDS_WAKE_COMMAND; // SOC_SPEECH_KIND
u32 gatheredSamples;
dsp::HoldClock holdClock; // runs from the wake word to a command or the time-out

// --- The thread's, while the package is free -----------------------------------------------------

dsp::SpeechPackage package;
i16 speech[SOC_SPEECH_SAMPLES];

// --- Thread --------------------------------------------------------------------------------------

/** Tells the host when the command after a wake word is late, or too late. */
void judgeWait()
{
    switch (holdClock.judge()) {
    case dsp::Due::CONFIRM:
        Audio_LasrCallBack(SPEECH_EVENT_CONFIRM);
        break;
    case dsp::Due::TIMEOUT:
        shallRestart = true;
        Audio_LasrCallBack(SPEECH_EVENT_TIMEOUT);
        break;
    case dsp::Due::NOTHING:
        break;
    }
}

/** Adds a block; with the last one of a package there is something to hand over. */
std::optional<SOC_SPEECH_REQUEST> gather(const dsp::SpeechBlock &block)
{
    std::lock_guard guard(lock);
    if (!isRunning) // stopped while the block was on its way
        return {};
    memcpy(speech + gatheredSamples, block.speech, sizeof(block.speech));
    gatheredSamples += sizeof(block.speech) / sizeof(i16);
    if (gatheredSamples < SOC_SPEECH_SAMPLES)
        return {};
    gatheredSamples = 0;
    return SOC_SPEECH_REQUEST{kind, speech, SOC_SPEECH_SAMPLES, shallRestart.exchange(false), {}};
}

/** A package that is refused is dropped. */
void handOver(const SOC_SPEECH_REQUEST &request)
{
    dsp::dumpPackage(request.kind, std::as_bytes(std::span(speech)), holdClock.isRunning());
    if (package.send(Svr_GetHandle(), SOC_SPEECH_WORDS, request) != 0 && request.restart)
        shallRestart = true;
}

bool waitsForVoices()
{
    return isRunning && Audio_drvGetDvprParam(0);
}

/** Words wait for voices. What was said by then counts no more. */
void awaitVoices()
{
    if (!waitsForVoices())
        return;
    while (waitsForVoices()) {
        judgeWait();
        SAL_msleep(pause);
    }
    std::lock_guard guard(lock);
    queue.drop();
    gatheredSamples = 0;
    if (!holdClock.isRunning()) // else the command behind a wake word may still come
        shallRestart = true;
}

void *LasrProcThrMain(void *)
{
    ENTER_THREAD("LasrProcThrMain");
    for (;;) {
        awaitVoices();
        judgeWait();
        if (!package.isFree()) {
            SAL_msleep(pause);
            continue;
        }
        // A wait for a command ends also when no sound comes.
        dsp::SpeechBlock *block = queue.take(holdClock.isRunning() ? pause : SAL_WAIT_FOREVER);
        if (!block)
            continue;
        const auto request = gather(*block);
        queue.giveBack(block);
        if (request)
            handOver(*request);
    }
    return nullptr;
}

// --- Start ---------------------------------------------------------------------------------------
// Each step goes on where an earlier start has failed.

/** The engine. */
i32 Audio_lasrInit()
{
    if (Svr_EngineInit() != 0) {
        LOG_ERROR("Svr_EngineInit ERR!!");
        return -1;
    }
    if (!hasKeywords)
        return 0;
    const QRN_MODEL_BLOCK *graph = Svr_GetHandle();
    const u32 node = SOC_NODE_SPEECH_ENGINE;
    if (Svr_EngineCfg(graph, SOC_SPEECH_WAKE_THRESHOLD, wakeThreshold, node) != 0)
        return -1;
    return Svr_EngineCfg(graph, SOC_SPEECH_COMMAND_THRESHOLD, commandThreshold, node);
}

i32 Audio_lasrMoudleInit()
{
    std::lock_guard guard(startLock);
    if (isStarted) {
        LOG_WARN("lasr has been init!!!");
        return Svr_EngineInit(); // refused when the engine has ended
    }
    if (Audio_lasrInit() != 0) {
        LOG_ERROR("Audio_lasrInit err!!!");
        return -1;
    }
    if (queue.create(blockNum, "AudLasrQue") != 0) {
        LOG_ERROR("Audio_lasrResourceCreate err!!!");
        return -1;
    }
    if (!dsp::makeNoiseReduction(noiseReduction, "audio_Lasr"))
        LOG_ERROR("Audio_SpeechKwsAnrInit err !!!");
    pthread_t thread;
    if (SAL_thrCreate(&thread, LasrProcThrMain, dsp::middlePriority(), 0, nullptr) != 0) {
        LOG_ERROR("SAL_thrCreate err !!!");
        return -1;
    }
    isStarted = true;
    return 0;
}

struct TypeRow {
    SPEECH_RECOG_TYPE type;
    u32 kind;
    const std::atomic<bool> &isSupported;
    const char *refusal;
};
constexpr TypeRow types[] = {
    {SPEECH_RECOG_WAKE_AND_COMMAND, SOC_WORDS_WAKE_COMMAND, hasKeywords,
     "WUW + KWS not support!!!"},
    {SPEECH_RECOG_COMMAND, SOC_WORDS_COMMAND, hasKeywords, "ONLY KWS not support!!!"},
    {SPEECH_RECOG_SENTENCE, SOC_WORDS_SENTENCE, hasSentences, "ONLY LASR not support!!!"},
    {SPEECH_RECOG_WAKE_AND_SENTENCE, SOC_WORDS_WAKE_SENTENCE, hasSentences,
     "WUW + LASR not support!!!"},
};

} // namespace

i32 Audio_kwsSetSupport()
{
    hasKeywords = true;
    return 0;
}

i32 Audio_lasrSetSupport()
{
    hasSentences = true;
    return 0;
}

i32 Audio_kwsCheckSupport()
{
    return hasKeywords;
}

i32 Audio_lasrCheckSupport()
{
    return hasSentences;
}

// --- For the host --------------------------------------------------------------------------------

i32 Audio_LasrStart()
{
    if (Audio_lasrMoudleInit() != 0) {
        LOG_ERROR("Audio_lasrMoudleInit err!!");
        return -1;
    }
    {
        std::lock_guard guard(lock);
        kind = hasSentences ? SOC_WORDS_WAKE_SENTENCE : SOC_WORDS_WAKE_COMMAND;
        shallRestart = true;
        isRunning = true;
    }
    LOG_INFO("-----start LASR-----");
    for (const char *words : solt)
        LOG_INFO("%s", words);
    return 0;
}

i32 Audio_LasrStop()
{
    if (!isStarted) {
        LOG_ERROR("pstFullQue is NULL!!!");
        return -1;
    }
    std::lock_guard guard(lock);
    isRunning = false;
    gatheredSamples = 0;
    holdClock.stop();
    queue.drop();
    LOG_INFO("-----stop LASR-----");
    return 0;
}

i32 Audio_SetLasrParam(const SPEECH_RECOG_PRM *prm)
{
    const auto *row = std::ranges::find(types, prm->type, &TypeRow::type);
    if (row == std::end(types)) {
        LOG_ERROR("pstLasrPrm->type error!!");
        return -1;
    }
    if (!row->isSupported) {
        LOG_ERROR("%s", row->refusal);
        return -1;
    }
    std::lock_guard guard(lock);
    if (std::exchange(kind, row->kind) != row->kind) // else it would forget the wake word
        shallRestart = true;
    holdClock.setHoldTime(prm->holdTime);
    LOG_INFO("set holdTime: %llums, type:%d", holdClock.holdTime(), prm->type);
    return 0;
}

i32 Audio_SendDataToLasrMod(const void *data, u32 len)
{
    if (!isRunning)
        return 0;
    if (!data || len > dsp::SPEECH_BLOCK_BYTES) {
        LOG_ERROR("bufLen errr %d", len);
        return -1;
    }
    return queue.offer(data, len);
}

i32 Audio_lasrDestory()
{
    if (isStarted)
        Audio_LasrStop();
    return Svr_DeinitEng();
}

// --- For the engine's results --------------------------------------------------------------------

bool Audio_LasrStartTicks()
{
    std::lock_guard guard(lock);
    if (!isRunning || shallRestart) // then the engine forgets the word before a command can come
        return false;
    holdClock.start();
    return true;
}

bool Audio_LasrStopTicks()
{
    std::lock_guard guard(lock);
    holdClock.stop();
    return isRunning;
}

dsp::RecognitionState Audio_LasrGetModeInfo()
{
    std::lock_guard guard(lock);
    return {isRunning, kind, holdClock.isRunning(), !package.isFree()};
}
