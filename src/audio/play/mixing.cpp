#include "audio/play/mixing.h"

#include <array>

#include "audio/play/source_choice.h"
#include "audio/signal/audio_amer.h"
#include "audio/signal/audio_resample.h"
#include "audio/signal/audio_volume.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

constexpr u32 frameLen = dsp::audioFrameBytes(AUDIO_DEVICE_RATE);
constexpr u32 inputCount = 2;

using Frame = i16[AUDIO_FRAME_MAX / sizeof(i16)];

/** Of the playback thread of channel 0, which alone has a mixer. */
AUDIO_RESAMPLE_HNDL resamplers[inputCount];
Frame mixed;

using Chosen = std::array<const dsp::PlaySource *, inputCount>;

/** The active sources with the highest priorities; those with priority 0 are never heard. */
Chosen chooseSources(u32 chan)
{
    const AUDIO_AMER_CHN &mixer = g_stAudioDrvStatus.stAmer[chan];
    Chosen chosen = {};
    u32 best = 0, second = 0;
    for (const dsp::PlaySource &source : dsp::playSources) {
        if (!source.isActive(g_stAudioDrvStatus.dnLine[chan]))
            continue;
        if (chosen[0] && chosen[0]->mixSource == source.mixSource) // speech waits for a ring
            continue;
        u32 priority = mixer.priority[source.mixSource];
        if (priority > best) {
            chosen = {&source, chosen[0]};
            second = best;
            best = priority;
        } else if (priority > second) {
            chosen[1] = &source;
            second = priority;
        }
    }
    return chosen;
}

} // namespace

i32 Audio_drvGetAmerPlayData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    const Chosen chosen = chooseSources(chan);
    u32 heard = 0;
    for (u32 input = 0; input < inputCount; input++) {
        if (!chosen[input] || chosen[input]->getData(chan, data, len, sampleRate) != 0)
            continue;
        LOG_DEBUG("Audio Dn get %s data <chan: %d>", chosen[input]->name, chan);
        if (Audio_drvAmerDataProcess(chan, input, *data, *len, *sampleRate) == 0)
            heard |= 1U << chosen[input]->mixSource;
        else
            LOG_ERROR("Audio_drvAmerDataProcess err <chan: %d>!!!", chan);
    }
    g_stAudioDrvStatus.stAmer[chan].heard = heard;
    line.curSource = heard ? AUDIO_CUR_MIXED : AUDIO_CUR_NONE;
    dsp::giveUpOthers(chan, chosen[0], chosen[1], heard);
    if (!heard)
        return -1;

    if (Audio_drvAmerProcess(chan) != 0) {
        LOG_ERROR("Audio_drvAmerProcess err <chan: %d>!!!", chan);
        return -1;
    }
    if (Audio_drvAmerGetDstData(chan, mixed, len) != 0) {
        LOG_ERROR("Audio_drvAmerGetDstData err <chan: %d>!!!", chan);
        return -1;
    }
    *data = mixed;
    *len = frameLen; // the mixer's frame has room for three times as much
    *sampleRate = AUDIO_DEVICE_RATE;
    if (AUDIO_DUMP &dump = g_stAudioDrvStatus.stAmer[chan].dump; dump.enable) {
        dsp::dumpAudio(dump, mixed, frameLen, "Audio_Amer_Chn%d.pcm", chan);
        dump.count++;
    }
    return 0;
}

i32 Audio_drvAmerDataProcess(u32 chan, u32 input, const void *data, u32 len, u32 sampleRate)
{
    AUDIO_AMER_CHN &mixer = g_stAudioDrvStatus.stAmer[chan];
    Frame resampled, levelled;
    if (sampleRate != AUDIO_DEVICE_RATE) {
        if (i32 result = dsp::resampleFrame(resamplers[input], data, sampleRate, resampled)) {
            LOG_ERROR("Ring Audio_resampleProc err ret = %d", result);
            return -1;
        }
        data = resampled;
        len = frameLen;
    }
    mixer.curIdx = input; // the second input has a volume of its own
    if (Audio_drvVolControl(AUDIO_OUT_16K, mixer.mainVolume, data, len, levelled) != 0) {
        LOG_ERROR("Audio_drvVolControl failed!");
        return -1;
    }
    dsp::dumpAudio(mixer.dump, levelled, len, "Audio_Amer_Chn%d_%d.pcm", chan, input);
    if (Audio_drvAmerPutSrcData(chan, input, levelled, len) != 0) {
        LOG_ERROR("Audio_drvAmerPutSrcData to <amerIndex: %d> err <chan: %d>!!!", input, chan);
        return -1;
    }
    return 0;
}
