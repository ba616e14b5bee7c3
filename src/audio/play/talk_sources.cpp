#include "audio/play/talk_sources.h"

#include <cstring>
#include <utility>

#include "audio/audio_status.h"
#include "audio/play/frame_decoder.h"
#include "platform/align.h"
#include "platform/log.h"
#include "system/rings.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

constexpr u32 unitLen = 2 * TALKBACK_FRAME_SIZE; // of coded talk: 40 ms of G.711
constexpr u32 loopReserve = 2; // frames that stay in the ring: the next one may come late

/** Of the playback thread: a decoder, and the unit that it works on. */
struct Talk {
    dsp::FrameDecoder decoder;
    u32 enType;
    u32 sampleRate;
    u8 unit[unitLen];
};
Talk streamTalk[AUDIO_CHN_MAX];
Talk sdkTalk[AUDIO_CHN_MAX];

/** Hands out what is left of the last unit, frame by frame, then asks for the next one. */
template <typename ReadUnit>
i32 getTalk(u32 chan, Talk &talk, void **data, u32 *len, u32 *sampleRate, ReadUnit readUnit)
{
    while (!(*data = talk.decoder.take(dsp::audioFrameBytes(talk.sampleRate))))
        if (!readUnit() ||
            !talk.decoder.decode(chan, talk.enType, talk.unit, unitLen, talk.sampleRate))
            return -1;
    *len = dsp::audioFrameBytes(talk.sampleRate);
    *sampleRate = talk.sampleRate;
    return 0;
}

void saveUnit(AUDIO_DUMP &dump, const Talk &talk, const char *source, u32 chan)
{
    if (!dump.enable)
        return;
    dsp::dumpAudio(dump, talk.unit, unitLen, "Audio_DownLine_%s_Chn%d.stream", source, chan);
    dump.count++;
}

void dropOldest(AUDIO_STREAM_SOUND &sound, u32 length)
{
    sound.fill -= length;
    memmove(sound.data, sound.data + length, sound.fill);
}

u32 waitingFrames(const AUDIO_LOOP_RING &ring)
{
    return (ring.wIdx + ring.slotCnt - ring.rIdx) % ring.slotCnt;
}

} // namespace

bool dsp::createTalkSources(u32 chan)
{
    sdkTalk[chan].sampleRate = AUDIO_TALK_RATE;
    g_stAudioDrvStatus.dnLine[chan].stAudTbDn.sampleRate = AUDIO_TALK_RATE;
    return sdkTalk[chan].decoder.create("AudioSdkTB", false) &&
           streamTalk[chan].decoder.create("AudTalkBack", false);
}

// --- The sound of a host's stream ----------------------------------------------------------------

i32 Audio_drvGetTBData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    AUDIO_STREAM_SOUND &sound = line.stAudTbDn;
    Talk &talk = streamTalk[chan];
    {
        std::lock_guard guard(sound.lock);
        if (std::exchange(sound.isNew, 0))
            talk.decoder.restart();
    }
    return getTalk(chan, talk, data, len, sampleRate, [&] {
        {
            std::lock_guard guard(sound.lock);
            if (sound.fill < unitLen)
                return false;
            talk.enType = sound.enType;
            talk.sampleRate = sound.sampleRate;
            memcpy(talk.unit, sound.data, unitLen);
            dropOldest(sound, unitLen);
        }
        saveUnit(line.dumpStream, talk, "AudTB", chan);
        return true;
    });
}

i32 Audio_drvGiveUpTBData(u32 chan)
{
    AUDIO_STREAM_SOUND &sound = g_stAudioDrvStatus.dnLine[chan].stAudTbDn;
    streamTalk[chan].decoder.restart();
    std::lock_guard guard(sound.lock);
    dropOldest(sound, dsp::alignDown(sound.fill, unitLen));
    return 0;
}

// --- Talk from the host's ring -------------------------------------------------------------------

i32 Audio_drvGetSDKData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    Talk &talk = sdkTalk[chan];
    if (line.sdkTbIsNew.exchange(0))
        talk.decoder.restart();
    return getTalk(chan, talk, data, len, sampleRate, [&] {
        u32 length;
        if (SystemPrm_readTalkBackPool(chan, talk.unit, &length) != 0)
            return false;
        talk.enType = line.sdkTbEnType;
        saveUnit(line.dumpStream, talk, "SdkTB", chan);
        return true;
    });
}

i32 Audio_drvGiveUpSDKData(u32 chan)
{
    Talk &talk = sdkTalk[chan];
    talk.decoder.restart();
    u32 length;
    while (SystemPrm_readTalkBackPool(chan, talk.unit, &length) == 0)
        LOG_DEBUG("Audio SDK Giveup Data len:%d", length);
    return 0;
}

// --- What another channel hears ------------------------------------------------------------------

i32 Audio_drvGetLoopBackData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    const u32 source = g_stAudioDrvStatus.dnLine[chan].loopSrc;
    AUDIO_LOOP_RING &ring = g_stAudioDrvStatus.upLine[source].loopRing;
    *sampleRate = g_stAudioDrvStatus.procPrm[source].upRate;
    *len = dsp::audioFrameBytes(*sampleRate);

    std::lock_guard guard(ring.lock);
    if (waitingFrames(ring) <= loopReserve)
        return -1;
    *data = ring.slot[ring.rIdx]; // which its writer spares until the next call
    ring.rIdx = (ring.rIdx + 1) % ring.slotCnt;
    return 0;
}

i32 Audio_drvGiveUpLoopBackData(u32 chan)
{
    const u32 source = g_stAudioDrvStatus.dnLine[chan].loopSrc;
    AUDIO_LOOP_RING &ring = g_stAudioDrvStatus.upLine[source].loopRing;
    std::lock_guard guard(ring.lock);
    if (waitingFrames(ring) > loopReserve)
        ring.rIdx = (ring.wIdx + ring.slotCnt - loopReserve) % ring.slotCnt;
    return 0;
}
