/*
 * Carries speech from the microphone to the engine, and the engine's findings to the host. offer()
 * queues blocks; a thread adds each to the recording in hear(), which also reports level and hold
 * time, and then lets feedEngine() send a piece if the engine is free. Results come back through
 * judge() on another thread, which turns them into events and copies the utterances into the pack.
 * Positions such as start_, next_ and heard_ count blocks and change under lock_, which is
 * released before the engine or the host is called. prepare() must succeed before start().
 */
#include "speech/voiceprints/voice_listener.h"

#include <algorithm>
#include <cmath>

#include "platform/log.h"
#include "platform/thread.h"
#include "speech/svr_hal.h"
#include "speech/voiceprints/voice_dumps.h"
#include "speech/voiceprints/voice_event.h"

LOG_SOURCE("DSP", "audio_dvpr");

i32 Audio_drvEngProcess(const i16 *samples, u32 num, float *level)
{
    // 20 * log10(32768). Samples that all have the size 3277 come to 70.3 - 90.3, or -20 dB;
    // silence is raised to an energy of 1, as 0 has no logarithm, and gives -90.3.
    constexpr float loudest = 90.309F; // dB above one step
    if (!samples || !num || !level)
        return -1;
    // A single square is at most 2^30 and fits an i32, but the sum would not.
    double energy = 0;
    for (i32 sample : std::span(samples, num))
        energy += sample * sample;
    *level = 10 * std::log10(std::max(1.0, energy / num)) - loudest;
    return 0;
}

namespace dsp {
namespace {

constexpr u32 queuedBlocks = 24;
constexpr i32 blockSamples = SPEECH_BLOCK_BYTES / sizeof(i16);
// feedEngine() sends a piece as one request, so its blocks must make up exactly that many samples.
static_assert(VoiceRecording::PIECE_BLOCKS * blockSamples == SOC_SPEECH_SAMPLES);

} // namespace

// --- Commands ------------------------------------------------------------------------------------

i32 VoiceListener::prepare()
{
    if (recording_.create() != 0 || pack_.create() != 0)
        return -1;
    if (queue_.create(queuedBlocks, "AudDvprQue") != 0) {
        LOG_ERROR("Audio_drvKwsCapInit err !!!");
        return -1;
    }
    // The thread comes last because it waits on the queue at once; hasThread_ keeps a repeated
    // prepare() from starting a second one.
    if (hasThread_)
        return 0;
    pthread_t thread;
    if (SAL_thrCreate(&thread, DvprProcThrMain, middlePriority(), 0, this) != 0) {
        LOG_ERROR("SAL_thrCreate err !!!");
        return -1;
    }
    hasThread_ = true;
    return 0;
}

void VoiceListener::start(VoiceTask task, u32 number)
{
    std::lock_guard guard(lock_);
    listenAnew();
    pack_.clear();
    utteranceNum_ = 0;
    number_ = number;
    // Coming from NONE, offer() lets blocks in from here on, when the old ones have been dropped.
    task_ = task;
    holdClock.start();
}

void VoiceListener::stop()
{
    std::lock_guard guard(lock_);
    // Must come before the task is cleared, which decides whether there is a dump and what it is
    // called.
    dumpRecording();
    task_ = VoiceTask::NONE;
    holdClock.stop();
    queue_.drop();
}

void VoiceListener::forget()
{
    std::lock_guard guard(lock_);
    if (task_ != VoiceTask::NONE)
        listenAnew(); // the first result shows that the engine holds no utterance
}

void VoiceListener::listenAnew()
{
    queue_.drop();
    recording_.clear();
    // Marks where the new listening begins. If a piece was sent at block 40 and start_ is now 48,
    // judge() recognises its result as outdated. As next_ equals start_, the next request makes
    // the engine restart.
    start_ = next_ = recording_.end();
}

i32 VoiceListener::offer(const void *speech, u32 len)
{
    // Speech that nobody has asked for is no error.
    if (task_ == VoiceTask::NONE)
        return 0;
    if (!speech || len > SPEECH_BLOCK_BYTES) {
        LOG_ERROR("INPUT ERROR!!! %d", len);
        return -1;
    }
    return queue_.offer(speech, len);
}

void VoiceListener::dumpRecording()
{
    AUDIO_DUMP &dump = voiceDumps.recordings;
    if (task_ == VoiceTask::NONE || !dump.enable)
        return;
    const char *name = task_ == VoiceTask::ENROL ? "Regist" : "Recognize";
    // The recording may come in several parts; they share a file name, because the number goes up
    // after the loop.
    for (std::span<const u8> part : recording_.sound(recording_.begin(), recording_.end()))
        dumpAudio(dump, part.data(), part.size(), "Total%sData_DvprdataToENG_%d.pcm", name,
                  dump.count.load());
    dump.count++;
}

// --- From the microphone to the engine -----------------------------------------------------------

void *VoiceListener::DvprProcThrMain(void *listener)
{
    ENTER_THREAD("DvprProcThrMain");
    auto &self = *static_cast<VoiceListener *>(listener);
    for (;;) {
        SpeechBlock *block = self.queue_.take(SAL_WAIT_FOREVER);
        if (!block) {
            LOG_ERROR("SAL_queGet err!!!");
            continue;
        }
        self.hear(*block);
        // hear() has added the speech to the recording, so the block can go back before
        // feedEngine(), which may spend a second on a full graph.
        self.queue_.giveBack(block);
        self.feedEngine();
    }
    return nullptr;
}

void VoiceListener::hear(const SpeechBlock &block)
{
    std::lock_guard guard(lock_);
    if (task_ == VoiceTask::NONE) // stopped while the block was on its way
        return;
    recording_.add(block.speech);
    if (recording_.end() % VoiceRecording::PIECE_BLOCKS == 0) {
        const auto piece = recording_.piece(recording_.end() - VoiceRecording::PIECE_BLOCKS);
        float level = 0;
        Audio_drvEngProcess(piece.data(), piece.size(), &level);
        // The offset makes the level positive: -30.5 dB is sent as 69, and silence, at 9.69, as 9.
        postVoiceEvent(DVPR_EVENT_LEVEL, 0, 100 + level); // hosts show 9 for silence
    }
    // The clock is looked at when a block arrives, so no timeout is reported while the microphone
    // delivers nothing.
    switch (holdClock.judge()) {
    case Due::CONFIRM:
        postVoiceEvent(DVPR_EVENT_CONFIRM, number_);
        break;
    case Due::TIMEOUT:
        postVoiceEvent(DVPR_EVENT_TIMEOUT, number_);
        holdClock.start(); // the host hears of it again and again, until it stops
        break;
    case Due::NOTHING:
        break;
    }
}

/** Hands over the next piece when the engine is free; a refused one comes again. */
void VoiceListener::feedEngine()
{
    SOC_SPEECH_REQUEST request = {};
    {
        std::lock_guard guard(lock_);
        next_ = std::max(next_, recording_.begin()); // an engine that hung has missed some
        if (task_ == VoiceTask::NONE || !package_.isFree() ||
            next_ + VoiceRecording::PIECE_BLOCKS > recording_.end())
            return;
        const auto samples = recording_.piece(next_);
        request.kind = task_ == VoiceTask::ENROL ? SOC_VOICE_ENROL : SOC_VOICE_RECOGNISE;
        request.samples = samples.data();
        request.sampleNum = samples.size();
        request.restart = next_ == start_;
        // Noted before sending, because the result may reach judge() before send() returns.
        heard_ = next_;
    }
    if (request.restart)
        LOG_INFO("pstDvprCtrl->in_data0[n].restart %d.......", request.restart);
    // Without the lock: the engine takes no piece while it waits to tell a result.
    if (package_.send(Svr_GetHandle(), SOC_SPEECH_VOICE, request) != 0)
        return;
    dumpAudio(voiceDumps.pieces, request.samples, request.sampleNum * sizeof(i16),
              "ChunkDvprdataToENG.pcm");
    std::lock_guard guard(lock_);
    // With pieces of 8 blocks, one sent at 40 moves next_ to 48; if a start has meanwhile set it
    // to 60, it stays there.
    next_ = std::max(next_, heard_ + VoiceRecording::PIECE_BLOCKS); // a start may have come
}

// --- Results -------------------------------------------------------------------------------------

void VoiceListener::judge(const SOC_VOICE_RESULT &result)
{
    DVPR_EVENT_INFO event = {};
    bool isEnrolment;
    {
        std::lock_guard guard(lock_);
        if (task_ == VoiceTask::NONE || heard_ < start_) { // of what was heard before
            LOG_WARN("pstDvprCtrl->bEnable %d don't DvprCallBack!!!", task_ != VoiceTask::NONE);
            return;
        }
        isEnrolment = task_ == VoiceTask::ENROL;
        const auto code = isEnrolment ? judgeEnrolment(result) : judgeRecognition(result);
        if (!code)
            return;
        event.idx = number_;
        event.event = *code;
        // The model is valid with this status; other events go out without model and pack.
        if (result.eStatus == SOC_VOICE_FINISHED) {
            const std::span<const u8> pack = pack_.finish(result.model);
            event.model = result.model;
            event.modelLen = sizeof(result.model);
            event.audioPack = pack.data();
            event.audioPackLen = pack.size();
        }
    }
    Audio_DvprPrintOutInfo(result);
    // The pack stays meanwhile: only this thread adds to it.
    if (event.model && isEnrolment)
        saveVoice(voiceDumps.registered, "Regist", event);
    else if (event.model)
        saveVoice(voiceDumps.recognised, "Recognize", event);
    // Called without lock_, since the host may answer with a start or stop, which takes it. The
    // model lies in result and so lasts until this returns.
    Audio_DvprCallBack(event);
}

// Follows the engine's count of utterances. A rise from 1 to 2 keeps an utterance and tells the
// host; an unchanged count says nothing, unless the engine refuses. A finished result is dealt
// with first, so if the last utterance comes with it the host hears of the registration alone.
std::optional<DVPR_EVENT> VoiceListener::judgeEnrolment(const SOC_VOICE_RESULT &result)
{
    if (result.eStatus == SOC_VOICE_FINISHED) {
        holdClock.stop();
        keepUtterance(result);
        utteranceNum_ = 0;
        return DVPR_EVENT_REGISTERED;
    }
    if (result.enroll_num != utteranceNum_) {
        // Each change of the count gives the speaker the full hold time again.
        holdClock.start();
        if (result.enroll_num < utteranceNum_) {
            LOG_WARN("enroll_num Return to Zero,pstDvprCtrl->enroll_num %d -> "
                     "vpr_out->enroll_info.enroll_num %d !!!",
                     utteranceNum_, result.enroll_num);
            // The engine has begun anew, so the utterances kept so far are void. From 2 to 0 the
            // host hears of a failure; from 2 to 1 the new utterance becomes the first in the
            // pack.
            pack_.clear();
        }
        utteranceNum_ = result.enroll_num;
        if (utteranceNum_ == 0)
            return DVPR_EVENT_REGIST_FAILED;
        keepUtterance(result);
        return DVPR_EVENT_UTTERANCE;
    }
    if (result.eStatus != SOC_VOICE_REFUSED)
        return {};
    holdClock.stop();
    return DVPR_EVENT_REGIST_FAILED;
}

std::optional<DVPR_EVENT> VoiceListener::judgeRecognition(const SOC_VOICE_RESULT &result)
{
    // Until the engine has decided, the clock runs on and the host hears nothing.
    if (result.eStatus != SOC_VOICE_FINISHED && result.eStatus != SOC_VOICE_REFUSED)
        return {};
    holdClock.stop();
    if (result.eStatus == SOC_VOICE_REFUSED)
        return DVPR_EVENT_RECOG_FAILED;
    keepUtterance(result);
    return DVPR_EVENT_RECOGNIZED;
}

/**
 * Copies the blocks in which an utterance lies: the engine counts back from what it heard last. Of
 * a long one the pack gets the end, as much as an import takes.
 */
void VoiceListener::keepUtterance(const SOC_VOICE_RESULT &result)
{
    constexpr i64 longest = UTTERANCE_MAX / SPEECH_BLOCK_BYTES;
    const i64 heardEnd = heard_ + VoiceRecording::PIECE_BLOCKS;
    const i64 after = result.nVoiceSampleDel, length = result.nVoiceSampleLen;
    // The recording may have moved on past the piece that was heard; the smaller value keeps the
    // limits of the clamps below in order.
    const i64 oldest = std::min<i64>(recording_.begin(), heardEnd);
    // Both ends are rounded outwards to whole blocks. With blocks of 256 samples, heardEnd 100,
    // 512 samples after the utterance and a length of 1000, end is 100 - 2 = 98 and begin is 100 -
    // 1767 / 256 = 94, so blocks 94 to 97 are copied.
    const i64 end = std::clamp(heardEnd - after / blockSamples, oldest, heardEnd);
    const i64 begin = std::clamp(heardEnd - (after + length + blockSamples - 1) / blockSamples,
                                 std::max(oldest, end - longest), end);
    LOG_WARN("chunkIdx =%lld  pstDvprCtrl->idx = %d nid=%d", heardEnd - i64(start_), number_.load(),
             result.nid);
    pack_.add(recording_.sound(begin, end));
}

} // namespace dsp
