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

void dsp::wakeAudioThreads()
{
    for (AUDIO_UPLINE_CHN &line : g_stAudioDrvStatus.upLine) {
        line.captureThread.wake();
        line.dupThread.wake();
    }
    for (AUDIO_DNLINE_CHN &line : g_stAudioDrvStatus.dnLine)
        line.playThread.wake();
}
