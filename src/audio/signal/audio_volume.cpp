#include "audio/signal/audio_volume.h"

#include <cstring>

#include "audio/audio_status.h"
#include "audio/signal/audio_agc.h"
#include "audio/signal/audio_alc.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

u32 dsp::audioLevel(u32 adjustType, u32 volume)
{
    using Levels = u8[AUDIO_VOLUME_MAX + 1];
    static constexpr Levels outLevels[] = {
        {0, 50, 53, 55, 58, 61, 64, 68, 70, 72, 75},
        {0, 40, 45, 49, 54, 58, 63, 68, 70, 72, 75},
        {0, 40, 45, 50, 55, 60, 65, 70, 72, 74, 75},
    };
    static constexpr Levels inLevels[] = {
        {0, 50, 53, 55, 58, 61, 64, 68, 70, 72, 75},
        {0, 55, 60, 65, 73, 80, 87, 93, 95, 97, 100},
    };
    return isOutputType(adjustType) ? outLevels[BoardTypeParse_AudioOutAdjustType()][volume]
                                    : inLevels[BoardTypeParse_AudioInAdjustType()][volume];
}

i32 Audio_drvVolControl(u32 adjustType, u32 volume, const void *in, u32 len, void *out)
{
    if (!in || !out || len == 0 || len > AUDIO_FRAME_MAX) {
        LOG_ERROR("args error! pInData %p, pOutData %p, inLen %d", in, out, len);
        return -1;
    }
    if (volume > AUDIO_VOLUME_MAX) {
        LOG_ERROR("Volume=%d > %d", volume, AUDIO_VOLUME_MAX);
        return -1;
    }
    u32 level = dsp::audioLevel(adjustType, volume);
    if (dsp::mixerInput(adjustType) == 1)
        level = level * g_stAudioDrvStatus.stAmer[0].subVolume / 100;
    if (level == 0) {
        memset(out, 0, len);
        return 0;
    }
    i16 gained[AUDIO_FRAME_MAX / sizeof(i16)];
    u32 samples = len / sizeof(i16);
    if (Audio_drvAgcProcess(adjustType, static_cast<const i16 *>(in), gained, samples) != 0) {
        LOG_ERROR("Audio_drvAgcProcess failed!");
        return -1;
    }
    if (Audio_drvAlcProcessWithLev(adjustType, gained, static_cast<i16 *>(out), samples, level) !=
        0) {
        LOG_ERROR("Audio_drvAlcProcessWithLev failed!");
        return -1;
    }
    return 0;
}
