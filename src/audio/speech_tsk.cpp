// Only channel 0 hears speech and voices. Its feed is switched on when their module has started.
#include "audio/speech_tsk.h"

#include <mutex>

#include "audio/play/speech_play.h"
#include "platform/log.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_kws.h"
#include "speech/audio_lasr.h"
#include "speech/speech_feed.h"
#include "system/capabilities.h"
#include "system/command_lock.h"

LOG_SOURCE("DSP", "audio_tsk");

namespace {

constexpr u32 on = 1, off = 0;

/** Held by a start or a stop of the recognition of speech, so that its feed follows the last. */
dsp::CommandLock recognitionLock;

/** Whether the engine recognises speech; else the light spotter does. */
bool usesEngine()
{
    return dsp::recognisesSentences() || dsp::spotsKeywordsByEngine();
}

/** The light spotter can start at any time; the engine learns at DSP-init what to listen for. */
bool isRecogniserThere()
{
    if (!usesEngine() || Audio_lasrCheckSupport() || Audio_kwsCheckSupport())
        return true;
    LOG_ERROR("the speech engine is not set up");
    return false;
}

bool hasMicrophone()
{
    if (dsp::hasAudioInput())
        return true;
    LOG_ERROR("device has no microphone");
    return false;
}

bool hasVoiceprints()
{
    if (Audio_DvprCheckSupport())
        return true;
    LOG_ERROR("device not support DVPR");
    return false;
}

/** Follows the last of a start and a stop that race: words wait as long as voices are fed. */
void feedVoiceprints()
{
    static std::mutex lock;
    std::lock_guard guard(lock);
    Audio_drvSetDvprParam(0, Audio_DvprGetModeInfo().isEnabled ? &on : &off);
}

i32 startVoiceprints(i32 (*start)(u32 idx), void *number)
{
    i32 result = start(reinterpret_cast<u32>(number));
    feedVoiceprints();
    return result;
}

i32 stopVoiceprints(i32 (*stop)())
{
    i32 result = stop();
    feedVoiceprints();
    return result;
}

} // namespace

i32 FUN_HOST_CMD_SET_TTS_PARAM(u32 chan, const AUDIO_TTS_PRM *prm)
{
    i32 result = Audio_drvTTSParamSet(chan, prm);
    if (result != 0)
        LOG_ERROR("Audio_ttsParamSet err %d", result);
    return result;
}

// --- Speech --------------------------------------------------------------------------------------

i32 FUN_HOST_CMD_START_SPEECH_RECOG()
{
    if (!hasMicrophone() || !isRecogniserThere())
        return -1;
    std::lock_guard guard(recognitionLock);
    i32 result = usesEngine() ? Audio_LasrStart() : Audio_SpeechStartKws();
    if (result == 0)
        Audio_drvSetKwsParam(0, &on);
    return result;
}

i32 FUN_HOST_CMD_SET_SPEECH_RECOG_PARAM(const void *prm)
{
    if (!prm || !isRecogniserThere())
        return -1;
    return usesEngine() ? Audio_SetLasrParam(static_cast<const SPEECH_RECOG_PRM *>(prm))
                        : Audio_SpeechSetKwsParam(static_cast<const SPEECH_KWS_PRM *>(prm));
}

i32 FUN_HOST_CMD_STOP_SPEECH_RECOG()
{
    if (!isRecogniserThere())
        return -1;
    std::lock_guard guard(recognitionLock);
    Audio_drvSetKwsParam(0, &off);
    return usesEngine() ? Audio_LasrStop() : Audio_SpeechStopKws();
}

// --- Voiceprints ---------------------------------------------------------------------------------

i32 FUN_HOST_CMD_START_DVPR_REGIST(void *number)
{
    return hasVoiceprints() ? startVoiceprints(Audio_DvprStartRegist, number) : -1;
}

i32 FUN_HOST_CMD_STOP_DVPR_REGIST()
{
    return hasVoiceprints() ? stopVoiceprints(Audio_DvprStopRegist) : -1;
}

i32 FUN_HOST_CMD_START_DVPR_RECOG(void *number)
{
    return hasVoiceprints() ? startVoiceprints(Audio_DvprStartRecognize, number) : -1;
}

i32 FUN_HOST_CMD_STOP_DVPR_RECOG()
{
    return hasVoiceprints() ? stopVoiceprints(Audio_DvprStopRecognize) : -1;
}

i32 FUN_HOST_CMD_SET_DVPR_REGISTER_PRM(const DVPR_REGISTER_PRM *prm)
{
    if (!hasVoiceprints() || !prm)
        return -1;
    i32 result = Audio_DvprSetRegisterPrm(prm);
    if (result == -1)
        LOG_ERROR("Audio_DvprSetRegisterPrm return err");
    return result;
}

i32 FUN_HOST_CMD_DVPR_MODEL_COMPARE(DVPR_COMPARE_PRM *prm)
{
    if (!hasVoiceprints() || !prm)
        return -1;
    i32 result = Audio_DvprModelCompare(prm);
    if (result == -1)
        LOG_ERROR("Audio_DvprModelCompare return err");
    return result;
}

i32 FUN_HOST_CMD_SET_DVPR_KEYWORD(const DVPR_KEYWORD *prm)
{
    if (!hasVoiceprints() || !prm)
        return -1;
    i32 result = Audio_DvprSetKeyWord(prm);
    if (result == -1)
        LOG_ERROR("Audio_DvprSetKeyWord return err");
    return result;
}

i32 FUN_HOST_CMD_START_DVPR_DATA_IMPORT_REGIST(const DVPR_IMPORT_PRM *prm)
{
    return hasVoiceprints() && prm ? Audio_DvprImportDataRegist(prm) : -1;
}

i32 FUN_HOST_CMD_DVPR_MODEL_CHECK(DVPR_CHECK_PRM *prm)
{
    return hasVoiceprints() && prm ? Audio_DvprCheckModel(prm) : -1;
}

i32 FUN_HOST_CMD_DVPR_GET_VERSION(DVPR_VERSION *prm)
{
    return hasVoiceprints() && prm ? Audio_DvprGetVersion(prm) : -1;
}

i32 FUN_HOST_CMD_SET_DVPR_REGIST_REST()
{
    if (!hasVoiceprints())
        return -1;
    i32 result = Audio_DvprRegistRest();
    if (result == -1)
        LOG_ERROR("Audio_DvprRegistRest return err");
    return result;
}
