#include "audio/signal/audio_hal.h"

#include <algorithm>

#include "audio/audio_status.h"
#include "audio/signal/capture_device.h"
#include "audio/signal/output_device.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "audio_hal");

namespace {

AUDIO_HAL_PRM halPrm;

// The hardware's gains, by the boards' gain types; a row for each channel.
constexpr u8 outputGains[AUDIO_CHN_MAX][11] = {
    {73, 74, 85, 62, 68, 85, 84, 75, 72, 71, 0},
    {73, 74, 85, 62, 68, 64, 84, 75, 100, 100, 0},
};
constexpr u8 inputGains[AUDIO_CHN_MAX][11] = {
    {15, 55, 60, 30, 45, 30, 50, 50, 50, 60, 50},
    {0, 18, 0, 15, 0, 17, 40, 50, 15, 50, 6},
};

/** The gain that the factory asks for, 100 at most. */
u32 limitGain(u32 gain)
{
    constexpr u32 gainMax = 100;
    if (gain > gainMax)
        LOG_WARN("Volume=%d > %d,use MaxVolume", gain, gainMax);
    return std::min(gain, gainMax);
}

} // namespace

u32 dsp::socSampleRate(u32 sampleRate)
{
    constexpr u32 accepted[] = {11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000};
    return std::ranges::count(accepted, sampleRate) ? sampleRate : 8000;
}

i32 Audio_halSetParam(const AUDIO_HAL_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("Input Err: %p", static_cast<const void *>(prm));
        return -1;
    }
    halPrm = *prm;
    return 0;
}

i32 Audio_halGetParam(AUDIO_HAL_PRM **prm)
{
    *prm = &halPrm;
    return 0;
}

i32 Audio_halCreateDev(u32 chnNum)
{
    LOG_INFO("---Hal frameLen:%d-----------------", halPrm.frameLen);
    if (!dsp::createCaptureDevice(halPrm))
        return -1;
    LOG_INFO("Audio Create %d channel Ai Suc !!!", chnNum);
    if (!dsp::createOutputDevices(halPrm, chnNum)) {
        LOG_ERROR("AO Create error!");
        return -1;
    }
    LOG_INFO("Audio Create %d channel Ao Suc !!!", chnNum);
    return 0;
}

i32 Audio_halAiSetVolume(u32 chan, u32)
{
    if (chan >= AUDIO_CHN_MAX) {
        LOG_ERROR("chan(%d) error!", chan);
        return -1;
    }
    u32 configType = BoardTypeParse_AudioInGain();
    u32 gain = inputGains[chan][configType];
    if (dsp::setInputGain(chan, gain) != 0)
        return -1;
    LOG_INFO("========= Ai chn %d configType:%d HAL_AIx_AiSetVolume   %d=========", chan,
             configType, gain);
    return 0;
}

i32 Audio_halAoSetVolume(u32 chan, u32)
{
    if (chan >= AUDIO_CHN_MAX) {
        LOG_ERROR("chan(%d) error!", chan);
        return -1;
    }
    u32 configType = BoardTypeParse_AudioOutGain();
    u32 gain = outputGains[chan][configType];
    if (dsp::setOutputGain(chan, gain) != 0)
        return -1;
    LOG_INFO("========= AO chn %d configType:%d HAL_AIx_AoSetVolume  %d =========", chan,
             configType, gain);
    return 0;
}

i32 Audio_halTestAiSetVolume(u32 chan, u32 gain)
{
    if (chan >= AUDIO_CHN_MAX) {
        LOG_ERROR("chan over max! chan=%d ", chan);
        return -1;
    }
    u32 applied = limitGain(gain);
    if (dsp::setInputGain(chan, applied) != 0)
        return -1;
    LOG_WARN("=========TEST  Ai chn %d Volume %d, %d=========", chan, gain, applied);
    return 0;
}

i32 Audio_halTestAoSetVolume(u32 chan, u32 gain)
{
    if (chan >= AUDIO_CHN_MAX) {
        LOG_ERROR("chan over max! chan=%d ", chan);
        return -1;
    }
    u32 applied = limitGain(gain);
    if (dsp::setOutputGain(chan, applied) != 0)
        return -1;
    LOG_WARN("========TEST AO chn %d Volume %d, %d =========", chan, gain, applied);
    return 0;
}
