#include "audio/play/down_line.h"

#include "audio/audio_status.h"
#include "audio/play/audio_ring.h"
#include "audio/play/mixing.h"
#include "audio/play/output.h"
#include "audio/play/source_choice.h"
#include "audio/play/talk_sources.h"
#include "platform/clock.h"
#include "platform/thread.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

// In milliseconds.
constexpr u32 silentPause = 10;
constexpr u32 refusedPause = 40; // as long as the frame would have been heard

void *Audio_drvPlayAudioThrMain(void *arg)
{
    const u32 chan = reinterpret_cast<u32>(arg);
    LOG_INFO("-----chan:%d-----", chan);
    ENTER_THREAD("Audio_drvPlayAudioThrMain");
    const AUDIO_AMER_CHN &mixer = g_stAudioDrvStatus.stAmer[chan];
    while (true) {
        const AUDIO_GET_DATA getData =
            mixer.bEnable ? Audio_drvGetAmerPlayData : Audio_drvGetPlayData;
        void *data;
        u32 len, sampleRate;
        if (getData(chan, &data, &len, &sampleRate) != 0) {
            SAL_msleep(silentPause);
        } else {
            g_stAudioDrvStatus.procPrm[chan].dnRate = sampleRate;
            if (Audio_drvAoSendFrame(chan, data, &len) != 0) {
                LOG_ERROR("Audio_HalAoSendFrame error !!!");
                SAL_msleep(refusedPause);
            }
        }
        dsp::closeIdleOutputs(chan);
    }
    return nullptr;
}

} // namespace

i32 Audio_drvInitDnLine(u32 chan)
{
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    line.stAudTbDn.chan = chan;
    line.loopSrc = chan;
    if (!dsp::createRing(chan) || !dsp::createTalkSources(chan))
        return -1;
    pthread_t thread;
    return SAL_thrCreate(&thread, Audio_drvPlayAudioThrMain, dsp::middlePriority(), 0,
                         reinterpret_cast<void *>(chan));
}
