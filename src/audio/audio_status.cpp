#include "audio/audio_status.h"

AUDIO_DRV_STATUS g_stAudioDrvStatus;

AUDIO_DRV_STATUS *Audio_drvGetDrvStatus()
{
    return &g_stAudioDrvStatus;
}

AUDIO_DRV_STATUS *Audio_getDrvStatus()
{
    return &g_stAudioDrvStatus;
}
