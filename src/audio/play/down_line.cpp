#include "audio/play/down_line.h"

#include "audio/audio_status.h"
#include "audio/play/audio_ring.h"
#include "audio/play/mixing.h"
#include "audio/play/output.h"
#include "audio/play/source_choice.h"
#include "audio/play/talk_sources.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

// In milliseconds.
constexpr u32 silentPause = 10;
constexpr u32 refusedPause = 40; // as long as the frame would have been heard

/** Plays the next frame. Answers how long to wait for another one. */
u32 playFrame(u32 chan)
{
    const bool isMixed = g_stAudioDrvStatus.stAmer[chan].bEnable;
    const AUDIO_GET_DATA getData = isMixed ? Audio_drvGetAmerPlayData : Audio_drvGetPlayData;
    void *data;
    u32 len, sampleRate;
    if (getData(chan, &data, &len, &sampleRate) != 0) {
        const bool isClosed = dsp::closeIdleOutputs(chan);
        return isClosed && !dsp::hasPlaySource(chan) ? SAL_WAIT_FOREVER : silentPause;
    }
    g_stAudioDrvStatus.procPrm[chan].dnRate = sampleRate;
    const i32 result = Audio_drvAoSendFrame(chan, data, &len);
    if (result != 0)
        LOG_ERROR("Audio_HalAoSendFrame error !!!");
    dsp::closeIdleOutputs(chan); // on which it has played before
    return result == 0 ? 0 : refusedPause;
}

void *Audio_drvPlayAudioThrMain(void *arg)
{
    const u32 chan = reinterpret_cast<u32>(arg);
    LOG_INFO("-----chan:%d-----", chan);
    ENTER_THREAD("Audio_drvPlayAudioThrMain");
    for (u32 pause = 0; g_stAudioDrvStatus.dnLine[chan].playThread.turn(pause);)
        pause = playFrame(chan);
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
    return line.playThread.start(Audio_drvPlayAudioThrMain, reinterpret_cast<void *>(chan));
}
