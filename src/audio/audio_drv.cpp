#include "audio/audio_drv.h"

#include <algorithm>

#include "audio/audio_status.h"
#include "audio/audio_volumes.h"
#include "audio/files/audio_broadcast.h"
#include "audio/files/ring_list.h"
#include "audio/play/down_line.h"
#include "audio/signal/audio_aec.h"
#include "audio/signal/audio_agc.h"
#include "audio/signal/audio_alc.h"
#include "audio/signal/audio_amer.h"
#include "audio/signal/audio_eq.h"
#include "audio/signal/audio_hal.h"
#include "audio/signal/audio_resample.h"
#include "audio/talk/up_line.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/init_para.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

AUDIO_DEV_ATTR &stAudAttr = g_stAudioDrvStatus.stAudAttr;
u32 chnCnt; // channels that the host has asked for

/** What the host has asked for. False when that is no audio at all. */
bool Audio_drvInitPrmSet(const AUDIO_ATTR_PRM &attr)
{
    if (attr.chnCnt == 0 && attr.present == 0) {
        LOG_ERROR("Audio Ai Chn is 0, Audio Ao Chn is 0 !!!");
        return false;
    }
    chnCnt = std::min(attr.chnCnt, AUDIO_CHN_MAX);
    stAudAttr = {.devIdx = 0,
                 .chnNum = 0, // until they stand
                 .workMode = attr.workMode,
                 .codeType = attr.codeType,
                 .bitWidth = 16,
                 .soundMode = 2,
                 .frameRate = AUDIO_FRAMES_PER_SECOND,
                 .sampleRate = AUDIO_DEVICE_RATE,
                 .frameLen = 2 * dsp::audioFrameBytes(AUDIO_DEVICE_RATE)};
    for (AUDIO_PROC_PRM &rates : g_stAudioDrvStatus.procPrm)
        rates.upRate = rates.dnRate = AUDIO_TALK_RATE;
    LOG_INFO("chnNum:%d ---- g_stAudioDrvStatus.stAudAttr.frameLen:%d", chnCnt, stAudAttr.frameLen);
    return true;
}

i32 createDevice()
{
    const AUDIO_HAL_PRM prm = {.sampleRate = stAudAttr.sampleRate,
                               .bitWidth = stAudAttr.bitWidth,
                               .soundMode = stAudAttr.soundMode,
                               .frameRate = stAudAttr.frameRate,
                               .frameLen = AUDIO_CAPT_PAIRS * 2 * sizeof(i16)};
    if (Audio_halSetParam(&prm) != 0) {
        LOG_ERROR("Audio_halSetParam error !!!");
        return -1;
    }
    return Audio_halCreateDev(chnCnt);
}

i32 createLevelControl()
{
    return Audio_drvAlcInit(chnCnt);
}

i32 createGainControl()
{
    return Audio_drvAgcInit(chnCnt);
}

/** Without it the speaker sounds plain. */
i32 createEqualiser()
{
    if (!dsp::hasEqualiser())
        return 0;
    if (Audio_drvEqInit() == 0)
        g_stAudioDrvStatus.eqEnabled = 1;
    else
        LOG_ERROR("Audio_drvEQInit err !!!");
    return 0;
}

i32 createMixer()
{
    return dsp::mixesSound() ? Audio_drvAmerInit(0) : 0;
}

void setInputVolume(u32 device, u32 volume)
{
    const AUDIO_AI_VOLUME prm = {device, volume};
    Audio_drvSetAiVolume(&prm);
}

void setOutputVolume(u32 device, u32 volume)
{
    const AUDIO_AO_VOLUME prm = {device, volume, AUDIO_ALL_VOLUME};
    Audio_drvSetAoVolume(&prm);
}

/** The volumes until the host sets its own. */
i32 setVolumes()
{
    constexpr u32 usual = 7, semiDigital = 6;
    setInputVolume(0, usual);
    setOutputVolume(0, usual);
    if (dsp::hasReferenceInput()) // which comes through the line input
        setInputVolume(1, usual);
    if (stAudAttr.workMode == 1) {
        LOG_INFO("Set Semi Digital VOL !!!");
        setInputVolume(1, semiDigital);
        setOutputVolume(1, semiDigital);
    }
    return 0;
}

struct Step {
    i32 (*run)();
    const char *failure; // log line, with the result
};
constexpr Step steps[] = {
    {createDevice, "Audio_halCreateDev !!!"},
    {Audio_drvAecInit, "Audio_drvAecInit !!!"},
    {Audio_drvAnrInit, "Audio_drvAnrInit !!!"},
    {createLevelControl, "Audio_drvAlcInit !!!"},
    {createGainControl, "Audio_drvAgcInit err !!!"},
    {Audio_resampleInit, "Audio_resampleInit err !!!"},
    {createEqualiser, ""},
    {createMixer, "Audio_drvAmerInit err %d"},
    {setVolumes, ""},
};

i32 createBroadcast(u32 chan)
{
    return dsp::hasBroadcast() ? Audio_drvBroadCastInit(chan) : 0;
}

i32 createUpLine(u32 chan)
{
    return dsp::hasAudioInput() ? Audio_drvInitUpLine(chan) : 0;
}

i32 startCapture(u32 chan)
{
    return dsp::hasAudioInput() ? dsp::startCapture(chan) : 0;
}

/** From now on commands find the channel. */
i32 openChannel(u32 chan)
{
    stAudAttr.chnNum = chan + 1;
    return 0;
}

struct ChannelStep {
    i32 (*run)(u32 chan);
    const char *failure;
};
// A step that has failed is tried again: so it starts a thread last.
constexpr ChannelStep channelSteps[] = {
    {Audio_drvRingQueInit, "Audio_drvRingInit Fail !"},
    {createBroadcast, "Audio_drvBroadCastInit Fail !"},
    {Audio_drvInitDnLine, "Audio_drvInitDnLine error !!!"},
    {createUpLine, "Audio_drvInitUpLine error !!!"},
    {startCapture, "Audio_drvInitUpLine error !!!"},
    {openChannel, ""},
};

} // namespace

i32 Audio_drvCreate()
{
    // Steps that are done: after a failure the next start goes on behind them.
    static u32 doneCnt, doneChannelCnt;
    if (doneCnt == 0 && !Audio_drvInitPrmSet(SystemPrm_getDspInitPara()->audioAttr)) {
        LOG_ERROR("Audio Init Prm Error !!!");
        return 0;
    }
    for (; doneCnt < std::size(steps); doneCnt++)
        if (i32 result = steps[doneCnt].run()) {
            LOG_ERROR(steps[doneCnt].failure, result);
            return -1;
        }
    // The threads, when all that they use is there.
    constexpr u32 stepCnt = std::size(channelSteps);
    for (; doneChannelCnt < chnCnt * stepCnt; doneChannelCnt++)
        if (const ChannelStep &step = channelSteps[doneChannelCnt % stepCnt];
            step.run(doneChannelCnt / stepCnt) != 0) {
            LOG_ERROR("%s", step.failure);
            return -1;
        }
    return 0;
}
