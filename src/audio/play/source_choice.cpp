#include "audio/play/source_choice.h"

#include <algorithm>

#include "audio/files/audio_broadcast.h"
#include "audio/files/ring_list.h"
#include "audio/play/audio_ring.h"
#include "audio/play/speech_play.h"
#include "audio/play/talk_sources.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

using Line = const AUDIO_DNLINE_CHN;

i32 getRing(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    bool isList = g_stAudioDrvStatus.dnLine[chan].ring.ringQueMode;
    return (isList ? Audio_drvGetQueRingData : Audio_drvGetRingData)(chan, data, len, sampleRate);
}

constexpr dsp::PlaySource sources[] = {
    {AUDIO_CUR_RING, AUDIO_MIX_RING, "ring", [](Line &line) { return line.ring.ringPlaying == 1; },
     getRing, nullptr, false},
    {AUDIO_CUR_TTS, AUDIO_MIX_RING, "speech", [](Line &line) { return line.ring.ttsActive == 1; },
     Audio_drvGetTTSData, nullptr, false},
    {AUDIO_CUR_STREAM, AUDIO_MIX_STREAM, "stream",
     [](Line &line) { return line.stAudTbDn.active == 1; }, Audio_drvGetTBData,
     Audio_drvGiveUpTBData, true},
    {AUDIO_CUR_TALKBACK, AUDIO_MIX_TALKBACK, "talkback",
     [](Line &line) { return line.sdkTbActive == 1; }, Audio_drvGetSDKData, Audio_drvGiveUpSDKData,
     true},
    {AUDIO_CUR_REALTIME_BROADCAST, AUDIO_MIX_REALTIME_BROADCAST, "real time broadcast",
     [](Line &line) { return line.rtbcActive == 1; }, Audio_drvGetRealtimeBroadcastData,
     Audio_drvGiveUpRealtimeBroadcastData, true},
    {AUDIO_CUR_BROADCAST, AUDIO_MIX_BROADCAST, "broadcast",
     [](Line &line) { return line.bcActive == 1; }, Audio_drvGetBroadcastData,
     Audio_drvGiveUpBroadcastData, false},
    {AUDIO_CUR_LOOPBACK, AUDIO_MIX_LOOPBACK, "loopback",
     [](Line &line) { return line.loopbackActive == 1; }, Audio_drvGetLoopBackData,
     Audio_drvGiveUpLoopBackData, true},
};

} // namespace

constinit const std::span<const dsp::PlaySource> dsp::playSources = sources;

bool dsp::hasPlaySource(u32 chan)
{
    return std::ranges::any_of(playSources, [&](const PlaySource &source) {
        return source.isActive(g_stAudioDrvStatus.dnLine[chan]);
    });
}

void dsp::giveUpOthers(u32 chan, const PlaySource *first, const PlaySource *second, bool isHeard)
{
    const AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    for (const PlaySource &source : playSources)
        if (&source != first && &source != second && source.isActive(line) && source.giveUp &&
            (isHeard || source.isLive))
            source.giveUp(chan);
}

i32 Audio_drvGetPlayData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    for (const dsp::PlaySource &source : dsp::playSources) {
        if (!source.isActive(line))
            continue;
        line.curSource = source.number;
        const i32 result = source.getData(chan, data, len, sampleRate);
        if (result != 0 && !source.isActive(line)) // it has ended
            continue;
        if (result == 0)
            LOG_DEBUG("Audio Dn get %s data <chan: %d>", source.name, chan);
        dsp::giveUpOthers(chan, &source, nullptr, result == 0);
        return result;
    }
    line.curSource = AUDIO_CUR_NONE;
    return -1;
}
