#include "audio/audio_control.h"

#include <algorithm>

#include "audio/audio_status.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

void Audio_drvSetProcParam(u32 chan, u32 direction, u32 sampleRate)
{
    if (!dsp::hasAudioChannel(chan)) {
        LOG_ERROR("chan err, chanNum %d, input chan %d", g_stAudioDrvStatus.stAudAttr.chnNum, chan);
        return;
    }
    if (direction > AUDIO_BOTH) {
        LOG_ERROR("audType err, max %d", AUDIO_BOTH);
        return;
    }
    if (sampleRate != 8000 && sampleRate != 16000 && sampleRate != 48000) {
        LOG_WARN("sample rate err %d, default: 8000!", sampleRate);
        sampleRate = 8000;
    }
    AUDIO_PROC_PRM &prm = g_stAudioDrvStatus.procPrm[chan];
    if (direction != AUDIO_DOWN)
        prm.upRate = sampleRate;
    if (direction != AUDIO_UP)
        prm.dnRate = sampleRate;
}

i32 Audio_drvGetHalParam(AUDIO_HAL_PRM **prm)
{
    i32 result = Audio_halGetParam(prm);
    if (result != 0)
        LOG_ERROR("Audio_halGetParam Failed!!!");
    return result;
}

i32 Audio_drvAoSetInputSampleRate(u32 chan, u32 sampleRate)
{
    static u32 rates[AUDIO_CHN_MAX] = {AUDIO_DEVICE_RATE, AUDIO_DEVICE_RATE};
    if (!dsp::hasAudioChannel(chan))
        return -1;
    if (sampleRate == rates[chan])
        return 0;
    if (i32 result = Audio_halAoSetInputSampleRate(chan, sampleRate)) {
        LOG_ERROR("Audio_drvAoSetResample err %d, <Chan %d>", result, chan);
        return -1;
    }
    rates[chan] = sampleRate;
    LOG_WARN("Set Ao Input SampleRate to %d FrameLen:%d <Chan %d> OK!!!", sampleRate,
             dsp::audioFrameBytes(sampleRate), chan);
    return 0;
}

i32 Audio_drvSetAmerParam(u32 chan, const AUDIO_AMER_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("err: amer prm is null !!!");
        return -1;
    }
    if (!dsp::hasAudioChannel(chan))
        return -1;
    AUDIO_AMER_CHN &mixer = g_stAudioDrvStatus.stAmer[chan];
    for (u32 i = 0; i < AUDIO_MIX_SOURCE_CNT; i++) {
        const u32 audType = i + 1, priority = prm->priority[i];
        if (std::count(prm->priority, prm->priority + i, priority)) {
            LOG_ERROR("exist the same priority !!! audType:%d, priority:%d", audType, priority);
            return -1;
        }
        mixer.priority[i] = priority;
        LOG_INFO("audType:%d, priority:%d ", audType, priority);
    }
    mixer.mainVolume = prm->mainVolume;
    mixer.subVolume = prm->subVolume;
    LOG_INFO("Audio Mix chan<%d> mainVolume:%d, subVolume:%d ", chan, prm->mainVolume,
             prm->subVolume);
    return 0;
}

i32 Audio_drvStartAudioMix(u32 chan)
{
    if (!dsp::hasAudioChannel(chan) || !g_stAudioDrvStatus.stAmer[chan].amerInited) {
        LOG_ERROR("Audio Mix Start err <Chan: %d>!!!", chan);
        return -1;
    }
    g_stAudioDrvStatus.stAmer[chan].bEnable = 1;
    LOG_INFO("Audio Mix Start !!!");
    return 0;
}

i32 Audio_drvStopAudioMix(u32 chan)
{
    if (!dsp::hasAudioChannel(chan))
        return -1;
    g_stAudioDrvStatus.stAmer[chan].bEnable = 0;
    LOG_INFO("Audio Mix Stop !!!");
    return 0;
}
