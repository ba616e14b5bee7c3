#include "audio/audio_volumes.h"

#include <algorithm>

#include "audio/audio_status.h"
#include "audio/signal/audio_hal.h"
#include "audio/signal/audio_volume.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

/** A level as the hardware's engineers know it: in steps of 2.5 above the middle. */
u32 stepsAboveMiddle(u32 level)
{
    constexpr u32 middle = 50;
    return level > middle ? (level - middle) * 2 / 5 : 0;
}

} // namespace

i32 Audio_drvSetAiVolume(const AUDIO_AI_VOLUME *prm)
{
    if (!prm) {
        LOG_ERROR("pu32Volume is Null");
        return -1;
    }
    if (prm->device >= AUDIO_CHN_MAX)
        return -1;
    if (prm->volume > AUDIO_VOLUME_MAX)
        LOG_WARN("Volume=%d > %d,use MaxVolume %d", prm->volume, AUDIO_VOLUME_MAX,
                 AUDIO_VOLUME_MAX);
    const u32 volume = std::min(prm->volume, AUDIO_VOLUME_MAX);
    g_stAudioDrvStatus.upLine[prm->device].aiVolume = volume;
    if (i32 result = Audio_halAiSetVolume(prm->device, volume)) {
        LOG_ERROR("Audio_halSetAiVolume err %#x!", result);
        return -1;
    }
    const u32 level = dsp::audioLevel(AUDIO_IN_8K, volume);
    LOG_INFO("========= AI chn %d, volume level %d-%d-%d=========", prm->device, volume, level,
             stepsAboveMiddle(level));
    return 0;
}

i32 Audio_drvSetAoVolume(const AUDIO_AO_VOLUME *prm)
{
    if (!prm) {
        LOG_ERROR("pu32Volume is Null");
        return -1;
    }
    if (prm->volume > AUDIO_VOLUME_MAX)
        LOG_WARN("Volume=%d > %d,use MaxVolume", prm->volume, AUDIO_VOLUME_MAX);
    const u32 volume = std::min(prm->volume, AUDIO_VOLUME_MAX);
    LOG_INFO("----aoType:%d aoChan:%d, aoVolume:%d ----- ", prm->kind, prm->device, volume);
    AUDIO_DRV_STATUS &status = g_stAudioDrvStatus;
    switch (prm->kind) {
    case AUDIO_RING_VOLUME:
        LOG_INFO("AUDIO_RING_VOLUME %d, aoVolume:%d ----- ", prm->kind, volume);
        status.aoVolumeRing = volume;
        break;
    case AUDIO_TALK_VOLUME:
        LOG_INFO("AUDIO_TALK_VOLUME %d, aoVolume:%d ----- ", prm->kind, volume);
        status.aoVolumeTalk = volume;
        break;
    case AUDIO_ALL_VOLUME:
        LOG_INFO("AUDIO_ALL_VOLUME %d, aoVolume:%d ----- ", prm->kind, volume);
        status.aoVolumeRing = status.aoVolumeTalk = volume;
        break;
    default:
        LOG_ERROR("Set Vo Volume aoType ERR %d !!!", prm->kind);
        return -1;
    }
    if (i32 result = Audio_halAoSetVolume(prm->device, volume)) {
        LOG_ERROR("Audio_halSetAoVolume err %#x!", result);
        return -1;
    }
    const u32 level = dsp::audioLevel(AUDIO_OUT_8K, volume);
    LOG_INFO("========= AO chn %d, volume level %d-%d-%d =========", prm->device, volume, level,
             stepsAboveMiddle(level));
    return 0;
}

i32 Audio_drvSetAiVolumeTest(const AUDIO_GAIN_TEST *prm)
{
    if (!prm) {
        LOG_ERROR("pu32Volume is Null");
        return -1;
    }
    if (prm->device >= AUDIO_CHN_MAX)
        return -1;
    g_stAudioDrvStatus.upLine[prm->device].aiVolume = 7;
    if (i32 result = Audio_halTestAiSetVolume(prm->device, prm->gain)) {
        LOG_ERROR("Audio_halTestAiSetVolume err %#x!", result);
        return -1;
    }
    LOG_INFO("=========[TEST] AI chn %d, volume level %d =========", prm->device, prm->gain);
    return 0;
}

i32 Audio_drvSetAoVolumeTest(const AUDIO_GAIN_TEST *prm)
{
    if (!prm) {
        LOG_ERROR("pu32Volume is Null");
        return -1;
    }
    g_stAudioDrvStatus.aoVolumeRing = AUDIO_VOLUME_MAX;
    if (i32 result = Audio_halTestAoSetVolume(prm->device, prm->gain)) {
        LOG_ERROR("Audio_halTestAoSetVolume err %#x!", result);
        return -1;
    }
    LOG_INFO("=========[TEST] AO chn %d, volume level %d =========", prm->device, prm->gain);
    return 0;
}
