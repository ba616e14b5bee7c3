/*
 * Turns an audio pack into a voiceprint. run() first tries the model in the pack; without a usable
 * one, enrol() passes the utterances to the second graph one by one through ask(), until the
 * engine reports a finished model. All imports share one sample buffer and one package, so
 * engineLock_ admits one at a time. Results arrive through take(), which keeps them only while
 * ask() is waiting.
 */
#include "speech/voiceprints/voice_import.h"

#include <algorithm>
#include <cstring>

#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "speech/svr_hal.h"

LOG_SOURCE("DSP", "audio_dvpr");

namespace dsp {
namespace {

// engineTime limits a single wait; ask() may wait twice, before and after sending.
constexpr u32 engineTime = 10'000, pause = 10; // milliseconds

bool isUsable(const VoiceModel &model)
{
    u32 isUnfit = 1;
    return Svr_CheckModel(model.data, sizeof(model.data), &isUnfit) == 0 && !isUnfit;
}

} // namespace

i32 VoiceImport::prepare()
{
    if (allocOnce(samples_, UTTERANCE_MAX, "vpr"))
        return 0;
    LOG_ERROR("SAL_memAlloc ERR!!");
    return -1;
}

DVPR_EVENT VoiceImport::run(std::span<u8> pack, u32 registerNum, VoiceModel &model)
{
    const VoicePackContent content = readVoicePack(pack);
    const u32 count = content.utteranceNum;
    if (content.isTooLong)
        return DVPR_EVENT_IMPORT_TOO_LONG;
    const bool hasModel = !content.model.empty();
    if (hasModel && count == 1) { // made to recognise somebody once, not to know him by
        LOG_WARN("will use pass VPR Recognize test mode!");
    } else if (hasModel) {
        // Copied first, as model.data is aligned for float and a place within the pack need not
        // be.
        memcpy(model.data, content.model.data(), sizeof(model.data));
        if (isUsable(model)) {
            LOG_WARN("Models that import data is available,just return this model!");
            return DVPR_EVENT_IMPORTED;
        }
        LOG_WARN("Models that import data is not available,will use audio to build model!");
    }
    // With registerNum 3, and room for as many in a pack, 2 utterances are too few, while 1 or 3
    // go on to the engine.
    const u32 needed = std::min(registerNum, UTTERANCES_OF_PACK);
    if (count == 0 || (count > 1 && count < needed)) {
        LOG_WARN("importDataRegisterNum only %d ENG need registerNum is %d!", count, needed);
        return DVPR_EVENT_IMPORT_TOO_FEW;
    }
    const DVPR_EVENT event = enrol(content, model);
    // The pack goes back to the host, so the new model replaces the one that was unfit or made for
    // a single recognition.
    if (event == DVPR_EVENT_IMPORTED && hasModel)
        memcpy(content.model.data(), model.data, sizeof(model.data));
    return event;
}

DVPR_EVENT VoiceImport::enrol(const VoicePackContent &content, VoiceModel &model)
{
    std::lock_guard guard(engineLock_);
    isRunning_ = true;
    // Runs before guard lets go of the lock, so it cannot wipe out the true that the next import
    // sets.
    Cleanup end([&] { isRunning_ = false; });
    LOG_INFO("pstDvprCtrl->importDataRegisterNum %d!", content.utteranceNum);
    if (Svr_EngineCfg(Svr_GetHandle2(), SOC_SPEECH_ENROL_NUM, content.utteranceNum,
                      SOC_NODE_RECORDING_ENGINE) != 0) {
        LOG_ERROR("Audio_DvprRegCfg ERR!!");
        return DVPR_EVENT_IMPORT_FAILED;
    }
    for (u32 i = 0; i < content.utteranceNum; i++) {
        // The first utterance tells the engine to begin anew.
        const auto result = ask(content.utterances[i], i == 0);
        if (!result || result->eStatus == SOC_VOICE_REFUSED)
            break;
        if (result->eStatus == SOC_VOICE_FINISHED) {
            memcpy(model.data, result->model, sizeof(model.data));
            return DVPR_EVENT_IMPORTED;
        }
    }
    // Also reached when the engine has heard every utterance and still not finished.
    return DVPR_EVENT_IMPORT_FAILED;
}

/** Lets the engine hear an utterance. None: it is busy, or gives no result in time. */
std::optional<SOC_VOICE_RESULT> VoiceImport::ask(std::span<const u8> utterance, bool isFirst)
{
    if (!awaitEngine()) // it still has one of which an earlier import has heard nothing
        return {};
    // The engine may read samples_ until its package is free, hence the wait before this copy.
    memcpy(samples_, utterance.data(), utterance.size());
    {
        // Done before sending: a quick result could arrive before send() returns, and take() would
        // drop it.
        std::lock_guard guard(resultLock_);
        isAwaited_ = true;
        result_.reset();
    }
    const u32 sampleNum = utterance.size() / sizeof(i16);
    if (package_.send(Svr_GetHandle2(), SOC_SPEECH_VOICE,
                      {SOC_VOICE_RECORDING, samples_, sampleNum, isFirst, {}}) == 0 &&
        !awaitEngine())
        LOG_ERROR("no result of %d samples", sampleNum);
    // From here on take() drops a late result, which would otherwise count for the next utterance.
    std::lock_guard guard(resultLock_);
    isAwaited_ = false;
    return result_;
}

bool VoiceImport::awaitEngine() const
{
    const u64 begin = SAL_getTimeOfJiffies();
    while (!package_.isFree()) {
        if (SAL_getTimeOfJiffies() - begin > engineTime)
            return false;
        SAL_msleep(pause);
    }
    return true;
}

void VoiceImport::take(const SOC_VOICE_RESULT &result)
{
    std::lock_guard guard(resultLock_);
    if (isAwaited_)
        result_ = result;
}

} // namespace dsp
