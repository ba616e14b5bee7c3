// The light keyword spotter. The capture thread queues speech; the thread here hands it to the
// library in pieces of 256 ms, and tells the host what was heard.
//
// Two locks: `startLock` lets one host command at a time make what the module needs, `lock` guards
// the rest. No event is raised under either, since the host may answer it with a command.
#include "speech/audio_kws.h"

#include <atomic>
#include <cstring>
#include <mutex>
#include <optional>

#include "platform/clock.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "speech/hold_clock.h"
#include "speech/keywords/keyword_capture.h"
#include "speech/keywords/keyword_dump.h"
#include "speech/keywords/keyword_library.h"
#include "speech/noise_reduction.h"
#include "speech/speech_queue.h"
#include "system/callback.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "audio_kws");

namespace {

constexpr u32 pieceBytes = dsp::KEYWORD_SAMPLES * sizeof(i16);
static_assert(pieceBytes == dsp::KeywordDump::PIECE_BYTES);
constexpr u32 blockNum = 90;

constexpr i32 wakeThreshold = -25, commandThreshold = -27;
constexpr i32 wakeWord = 0, firstCommand = 1, lastCommand = 16;
constexpr i32 confirmEvent = -2, timeoutEvent = -1; // beside the ids of words
constexpr i32 noScore = -100;

// --- Made once, under startLock ------------------------------------------------------------------

std::mutex startLock;
std::atomic<bool> isStarted;
dsp::SpeechQueue queue("KWS");
dsp::LibraryInstance noiseReduction;

std::atomic<bool> isRunning; // between the host's start and stop

// --- Under lock ----------------------------------------------------------------------------------

std::mutex lock;
dsp::KeywordLibrary library;
dsp::KeywordCapture capture;
dsp::KeywordDump dump;
bool isCapturing;

alignas(i16) u8 gathered[pieceBytes + dsp::SPEECH_BLOCK_BYTES];
u32 gatheredBytes;

dsp::HoldClock holdClock; // runs from the wake word to a command or the time-out

bool usesEnergy = true;
std::optional<u32> energyThreshold; // none: the board's own
AUDIO_KWS_INFO info;
u64 lastProcessEnd;

i32 energyLimit()
{
    return energyThreshold.value_or(dsp::needsLouderKeywords() ? 80 : 50);
}

ZORSPEECH_KWS_CONFIG makeConfig()
{
    return {.commandThreshold = commandThreshold,
            .wakeThreshold = wakeThreshold,
            .mode = holdClock.isRunning() ? dsp::LISTENS_FOR_COMMAND : dsp::LISTENS_FOR_WAKE_WORD,
            .word12 = 30,
            .word16 = 15,
            .reserved20 = 0,
            .useEnergy = usesEnergy,
            .energyThreshold = energyLimit(),
            .reserved32 = {}};
}

/** The event that a piece of speech gives rise to, if any. */
std::optional<i32> evaluate(const ZORSPEECH_KWS_OUT &heard)
{
    const bool isWoken = holdClock.isRunning();
    if (heard.score >= commandThreshold)
        LOG_INFO("stat:%d--- core:%d, Id:%d ----", isWoken, heard.score, heard.id);
    if (!isWoken) {
        if (heard.id != wakeWord || heard.score < wakeThreshold)
            return {};
        holdClock.start();
        library.configure(makeConfig());
        return heard.id;
    }
    if (heard.id >= firstCommand && heard.id <= lastCommand && heard.score >= commandThreshold) {
        LOG_INFO("-- SPEECH_BE_WAKE_UP -- ");
        holdClock.stop();
        library.configure(makeConfig());
        return heard.id;
    }
    switch (holdClock.judge()) {
    case dsp::Due::CONFIRM:
        return confirmEvent;
    case dsp::Due::TIMEOUT:
        library.configure(makeConfig());
        return timeoutEvent;
    case dsp::Due::NOTHING:
        break;
    }
    return {};
}

std::optional<i32> recognise()
{
    const u64 start = SAL_getTimeOfJiffies();
    dump.add(std::span<const u8, pieceBytes>(gathered, pieceBytes), holdClock.isRunning());

    ZORSPEECH_KWS_OUT heard = {};
    const auto *samples = reinterpret_cast<const i16 *>(gathered);
    const i32 answer = library.process(
        std::span<const i16, dsp::KEYWORD_SAMPLES>(samples, dsp::KEYWORD_SAMPLES), heard);
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("ZORSPEECH_KWS_Process err! res: %x", answer);
        heard = {.id = 0, .score = noScore, .reserved8 = {}};
    }
    gatheredBytes -= pieceBytes;
    memmove(gathered, gathered + pieceBytes, gatheredBytes);

    const u64 end = SAL_getTimeOfJiffies();
    info.delTalTime = lastProcessEnd ? end - lastProcessEnd : 0;
    info.dealTime = end - start;
    info.emptQueNum = queue.emptyNum();
    info.fullQueNum = queue.fullNum();
    lastProcessEnd = end;
    LOG_DEBUG("res:%x, deltaTime:%llu, dealTime:%llu, EmptQue num:%llu,FullQue num:%llu ", answer,
              info.delTalTime, info.dealTime, info.emptQueNum, info.fullQueNum);
    return evaluate(heard);
}

std::optional<i32> hear(dsp::SpeechBlock *block)
{
    std::lock_guard guard(lock);
    if (!isRunning) { // stopped while the block was on its way
        queue.giveBack(block);
        return {};
    }
    info.getDataTime = SAL_getTimeOfJiffies() - block->arrival;
    LOG_DEBUG("getQueDataTime: %llu", info.getDataTime);
    memcpy(gathered + gatheredBytes, block->speech, dsp::SPEECH_BLOCK_BYTES);
    gatheredBytes += dsp::SPEECH_BLOCK_BYTES;
    queue.giveBack(block);

    if (isCapturing) {
        capture.write({gathered, gatheredBytes});
        gatheredBytes = 0;
        return {};
    }
    return gatheredBytes >= pieceBytes ? recognise() : std::nullopt;
}

void *TskKwsProcMain(void *)
{
    ENTER_THREAD("TskKwsProcMain");
    for (;;) {
        dsp::SpeechBlock *block = queue.take(SAL_WAIT_FOREVER);
        if (!block)
            LOG_ERROR("!!!");
        else if (auto event = hear(block))
            Audio_SpeechRecogCallBack(0, *event);
    }
    return nullptr;
}

// --- Start ---------------------------------------------------------------------------------------
// Each step goes on where an earlier start has failed.

i32 startLibrary()
{
    std::lock_guard guard(lock);
    return library.start(makeConfig());
}

} // namespace

i32 Audio_SpeechKwsInit()
{
    std::lock_guard guard(startLock);
    if (isStarted)
        return 0;
    if (queue.create(blockNum, "AudKws") != 0) {
        LOG_ERROR("Audio_drvKwsCapInit err !!!");
        return -1;
    }
    if (!dsp::makeNoiseReduction(noiseReduction, "audio_Kws"))
        LOG_ERROR("Audio_SpeechKwsAnrInit err !!!");
    if (startLibrary() != 0) {
        LOG_ERROR("Audio_drvKwsLibInit err !!!");
        return -1;
    }
    pthread_t thread;
    if (SAL_thrCreate(&thread, TskKwsProcMain, dsp::middlePriority(), 0, nullptr) != 0) {
        LOG_ERROR("SAL_thrCreate err !!!");
        return -1;
    }
    isStarted = true;
    return 0;
}

// --- For the host --------------------------------------------------------------------------------

i32 Audio_SpeechStartKws()
{
    if (Audio_SpeechKwsInit() != 0)
        return -1;
    std::lock_guard guard(lock);
    isRunning = true;
    LOG_INFO("-----start KWS-----");
    return 0;
}

i32 Audio_SpeechStopKws()
{
    if (!isStarted) {
        LOG_ERROR("pstFullQue is NULL!!!");
        return -1;
    }
    std::lock_guard guard(lock);
    isRunning = false;
    gatheredBytes = 0;
    holdClock.stop();
    library.configure(makeConfig());
    queue.drop();
    LOG_INFO("-----stop KWS-----");
    return 0;
}

i32 Audio_SpeechSetKwsParam(const SPEECH_KWS_PRM *prm)
{
    const bool shallCapture = prm->capture == 1;
    if (shallCapture && !dsp::KeywordCapture::isNamed(*prm)) {
        LOG_ERROR("serial or name is no part of a path");
        return -1;
    }
    std::lock_guard guard(lock);
    holdClock.setHoldTime(prm->holdTime);
    LOG_INFO("set holdTime: %llums", holdClock.holdTime());
    if (prm->useVadThres == 1) {
        energyThreshold = prm->vadEnergyThres;
        LOG_INFO("set vadEnergyThres: %d", prm->vadEnergyThres);
    }
    if (!shallCapture) {
        capture.close();
        isCapturing = false;
        return 0;
    }
    isCapturing = capture.open(*prm) == 0;
    if (!isCapturing)
        return -1;
    holdClock.stop(); // no command is heard until the capture ends
    library.configure(makeConfig());
    return 0;
}

i32 Audio_SpeechSendDataToKwsMod(const void *data, u32 len)
{
    if (!isRunning)
        return 0;
    if (len != dsp::SPEECH_BLOCK_BYTES)
        return -1;
    return queue.offer(data, len);
}

i32 Audio_SpeechRecogCallBack(u32, i32 id)
{
    DSP_CB_INFO event = {};
    event.subCode = SPEECH_EVENT_WAKE + id;
    event.type = STREAM_ELEMENT_SPEECH_RECOG;
    return SystemPrm_cbFunProc(&event, nullptr, sizeof(u32));
}

// --- For the debug shell -------------------------------------------------------------------------

i32 Audio_SpeechGetPrcoParam(AUDIO_KWS_INFO **address)
{
    if (!address) {
        LOG_ERROR("input param %p", address);
        return -1;
    }
    std::lock_guard guard(lock);
    info.holdTime = holdClock.holdTime();
    info.wuwThres = wakeThreshold;
    info.kwsThres = commandThreshold;
    info.savedLen = dump.savedBytes();
    info.useVad = usesEnergy;
    info.VadThr = energyLimit();
    *address = &info;
    return 0;
}

i32 Audio_SpeechSetPrcoParam(u32 save, u32 saveType, u32 savedLen)
{
    std::lock_guard guard(lock);
    dump.set(save != 0, saveType, savedLen);
    return 0;
}

void dsp::setKeywordEnergy(bool isUsed, const u32 *threshold)
{
    std::lock_guard guard(lock);
    usesEnergy = isUsed;
    if (threshold)
        energyThreshold = *threshold;
    library.configure(makeConfig());
    LOG_INFO("vadUseEnergy: %d, vadEnergyThres: %d", usesEnergy, energyLimit());
}
