// Makes a voiceprint of an audio pack that the host brings back. It has the engine's second graph
// for itself, so that nobody at the microphone notices. Used by the module of voiceprints.
#pragma once

#include <mutex>
#include <optional>

#include "dsp/audio.h"
#include "speech/engine/speech_package.h"
#include "speech/voiceprints/voice_pack.h"

namespace dsp {

struct VoiceModel {
    alignas(float) u8 data[DVPR_MODEL_SIZE];
};

/** Lives as long as the process. */
class VoiceImport {
public:
    /** Makes what it needs, once. For one caller at a time. */
    i32 prepare();

    /**
     * Finds the pack's model, or lets the engine make a new one, which takes its place in the pack.
     * Answers what the host is to be told. Any thread may call it.
     */
    DVPR_EVENT run(std::span<u8> pack, u32 registerNum, VoiceModel &model);

    /** Takes a result of the engine. */
    void take(const SOC_VOICE_RESULT &result);

    bool isRunning() const { return isRunning_; }
    bool isEngineBusy() const { return !package_.isFree(); }

private:
    DVPR_EVENT enrol(const VoicePackContent &content, VoiceModel &model);
    std::optional<SOC_VOICE_RESULT> ask(std::span<const u8> utterance, bool isFirst);
    bool awaitEngine() const;

    std::mutex engineLock_; // one import after the other
    std::atomic<bool> isRunning_ = false;
    SpeechPackage package_;
    i16 *samples_ = nullptr; // of the package

    std::mutex resultLock_;
    bool isAwaited_ = false;
    std::optional<SOC_VOICE_RESULT> result_;
};

} // namespace dsp
