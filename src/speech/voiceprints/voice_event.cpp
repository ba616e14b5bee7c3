/*
 * Sends events about voices to the host under a head that marks them as voiceprint results.
 * Audio_DvprCallBack() waits until the host is done, while postVoiceEvent() lets its thread go on.
 */
#include "speech/voiceprints/voice_event.h"

#include "platform/log.h"
#include "system/callback.h"

LOG_SOURCE("DSP", "audio_dvpr");

namespace {

DSP_CB_INFO eventHead()
{
    DSP_CB_INFO info = {};
    info.type = STREAM_ELEMENT_DVPR_RESULT;
    return info;
}

} // namespace

i32 Audio_DvprCallBack(DVPR_EVENT_INFO event)
{
    if (event.model)
        LOG_WARN("Audio_DvprCallBack 0x%x modelLen %d audioPackLen %d", event.event, event.modelLen,
                 event.audioPackLen);
    else
        LOG_WARN("Audio_DvprCallBack 0x%x", event.event);
    DSP_CB_INFO info = eventHead();
    // The event is a copy, but its model and pack still belong to the caller and must last until
    // this returns.
    return SystemPrm_cbFunProc(&info, &event, sizeof(event));
}

void Audio_DvprPrintOutInfo(const SOC_VOICE_RESULT &result)
{
    LOG_INFO("speech_sil: %d, vpr_score: %10f, nVoiceSampleLen: %d, nVoiceSampleDel: %d, "
             "eStatus: %d, enroll_num: %d, top_n: %d, sim_index: %d, sim: %f",
             result.speech_sil, result.vpr_score, result.nVoiceSampleLen, result.nVoiceSampleDel,
             result.eStatus, result.enroll_num, result.top_n, result.sim_index, result.sim);
}

void dsp::postVoiceEvent(DVPR_EVENT code, u32 idx, u32 level)
{
    // Levels come with every piece heard, which would flood the log.
    if (code != DVPR_EVENT_LEVEL)
        LOG_WARN("Audio_DvprCallBack 0x%x", code);
    // Model and pack stay null, since the caller does not wait for the host to read them.
    DVPR_EVENT_INFO event = {};
    event.idx = idx;
    event.event = code;
    event.level = level;
    postEvent(eventHead(), event);
}
