// Hears a speaker at the microphone: five utterances make his voiceprint, or one finds out who he
// is. The engine's first graph judges them. Used by the module of voiceprints.
//
// The capture thread offers blocks, the thread here records them and lets the engine hear them, and
// a thread of the engine brings the results. None of them waits for another, nor do the host's
// commands for any of them.
#pragma once

#include <mutex>
#include <optional>

#include "dsp/audio.h"
#include "speech/engine/speech_package.h"
#include "speech/hold_clock.h"
#include "speech/speech_queue.h"
#include "speech/voiceprints/voice_pack.h"
#include "speech/voiceprints/voice_recording.h"

extern "C" {
/** How loud speech is: 0 dB at most, -90.3 for silence. */
i32 Audio_drvEngProcess(const i16 *samples, u32 num, float *level);
}

namespace dsp {

enum class VoiceTask : u32 { NONE, RECOGNISE, ENROL }; // as the status table shows them

/** Lives as long as the process. */
class VoiceListener {
public:
    /** Makes what it needs; after a failure the next call goes on. For one caller at a time. */
    i32 prepare();

    /** Begins anew, whatever runs. The number comes back in the events. */
    void start(VoiceTask task, u32 number);
    void stop();
    void forget(); // what was heard; the engine begins anew with its next piece

    /** Takes a block of the microphone; without room it drops it at once. */
    i32 offer(const void *speech, u32 len);

    /** Takes a result of the engine, and tells the host what it means. */
    void judge(const SOC_VOICE_RESULT &result);

    VoiceTask task() const { return task_; }
    u32 number() const { return number_; }
    bool isEngineBusy() const { return !package_.isFree(); }

    HoldClock holdClock; // runs while an utterance is awaited

private:
    void listenAnew();
    static void *DvprProcThrMain(void *listener);
    void hear(const SpeechBlock &block);
    void feedEngine();

    std::optional<DVPR_EVENT> judgeEnrolment(const SOC_VOICE_RESULT &result);
    std::optional<DVPR_EVENT> judgeRecognition(const SOC_VOICE_RESULT &result);
    void keepUtterance(const SOC_VOICE_RESULT &result);
    void dumpRecording();

    SpeechQueue queue_{"dvpr"};
    SpeechPackage package_; // the thread's own
    bool hasThread_ = false;

    std::mutex lock_; // of all below
    std::atomic<VoiceTask> task_ = VoiceTask::NONE;
    std::atomic<u32> number_ = 0;
    VoiceRecording recording_;
    VoicePack pack_;
    u64 start_ = 0;        // place of the first piece
    u64 next_ = 0;         // of the next piece for the engine
    u64 heard_ = 0;        // of the one that it got last
    i32 utteranceNum_ = 0; // that it holds
};

} // namespace dsp
