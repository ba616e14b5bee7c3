#include "audio/play/talk_sources.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "audio/audio_status.h"
#include "audio/play/backlog.h"
#include "audio/play/frame_decoder.h"
#include "audio/play/output.h"
#include "platform/align.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "system/rings.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

constexpr u32 unitLen = 2 * TALKBACK_FRAME_SIZE; // of coded talk: 40 ms of G.711
constexpr u32 frameTime = 1000 / AUDIO_FRAMES_PER_SECOND;
constexpr u32 endTime = 100;   // milliseconds without new sound, behind which a stream may be over
constexpr u32 loopReserve = 2; // frames that stay in the ring: the next one may come late

/** Of the playback thread: a decoder, and the unit that it works on. */
struct Talk {
    dsp::FrameDecoder decoder;
    u32 enType;
    u32 sampleRate;
    u8 unit[unitLen];
};
struct StreamTalk : Talk {
    bool isGivenUp; // since something else is heard
};
StreamTalk streamTalk[AUDIO_CHN_MAX];

/** From the host's ring, with what it takes to reckon how long a unit sounds. */
struct SdkTalk : Talk {
    u32 units;
    u32 frames;
    dsp::Backlog backlog;
};
SdkTalk sdkTalk[AUDIO_CHN_MAX];

dsp::Backlog loopBacklogs[AUDIO_CHN_MAX];

/**
 * Hands out what is left of the last unit, frame by frame, then asks for the next one: readUnit
 * answers its length, or 0 for none.
 */
template <typename ReadUnit>
i32 getTalk(u32 chan, Talk &talk, void **data, u32 *len, u32 *sampleRate, ReadUnit readUnit)
{
    while (!(*data = talk.decoder.take(dsp::audioFrameBytes(talk.sampleRate)))) {
        const u32 length = readUnit();
        if (length == 0 ||
            !talk.decoder.decode(chan, talk.enType, talk.unit, length, talk.sampleRate))
            return -1;
    }
    *len = dsp::audioFrameBytes(talk.sampleRate);
    *sampleRate = talk.sampleRate;
    return 0;
}

void saveUnit(AUDIO_DUMP &dump, const Talk &talk, u32 length, const char *source, u32 chan)
{
    if (!dump.enable)
        return;
    dsp::dumpAudio(dump, talk.unit, length, "Audio_DownLine_%s_Chn%d.stream", source, chan);
    dump.count++;
}

void dropOldest(AUDIO_STREAM_SOUND &sound, u32 length)
{
    if (length == 0)
        return;
    sound.time -= u64(sound.time) * length / sound.fill;
    sound.fill -= length;
    memmove(sound.data, sound.data + length, sound.fill);
}

/** How long the output still plays, unless it does so for a sound that is mixed with this one. */
u32 outputBacklog(u32 chan, u32 output, AUDIO_MIX_SOURCE source)
{
    const AUDIO_AMER_CHN &mixer = g_stAudioDrvStatus.stAmer[chan];
    return mixer.bEnable && mixer.heard & ~(1U << source) ? 0 : dsp::soundAhead(chan, output);
}

/** For talk that begins while the output may still play a ring that was stopped. */
dsp::Backlog newBacklog(u32 chan)
{
    dsp::Backlog backlog;
    backlog.giveUp(dsp::soundAhead(chan, chan));
    return backlog;
}

u32 waitingFrames(const AUDIO_LOOP_RING &ring)
{
    return (ring.wIdx + ring.slotCnt - ring.rIdx) % ring.slotCnt;
}

} // namespace

bool dsp::createTalkSources(u32 chan)
{
    g_stAudioDrvStatus.dnLine[chan].stAudTbDn.sampleRate = AUDIO_TALK_RATE;
    return sdkTalk[chan].decoder.create("AudioSdkTB", false) &&
           streamTalk[chan].decoder.create("AudTalkBack", false);
}

// --- The sound of a host's stream ----------------------------------------------------------------

i32 Audio_drvGetTBData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    AUDIO_STREAM_SOUND &sound = line.stAudTbDn;
    StreamTalk &talk = streamTalk[chan];
    const u32 ahead = outputBacklog(chan, sound.chan, AUDIO_MIX_STREAM);
    if (talk.isGivenUp && ahead > frameTime) { // what has interrupted it is still heard
        Audio_drvGiveUpTBData(chan);
        return -1;
    }
    talk.isGivenUp = false;
    {
        std::lock_guard guard(sound.lock);
        if (std::exchange(sound.isNew, 0))
            talk.decoder.restart();
    }
    // What makes no unit, or no frame, waits as long as the output has sound: more may come.
    const bool isSilent = ahead <= frameTime;
    bool isOver = false;
    auto readUnit = [&] {
        u32 length;
        {
            std::lock_guard guard(sound.lock);
            isOver = isSilent && SysHal_drvGettime() - sound.lastTime >= endTime;
            length = std::min(sound.fill, unitLen);
            // Of AAC whole frames have come, and a quiet one is short: a full unit would be late.
            const bool isReady = length == unitLen || sound.enType == AUDIO_ENC_TYPE_AAC || isOver;
            if (length == 0 || !isReady)
                return 0U;
            talk.enType = sound.enType;
            talk.sampleRate = sound.sampleRate;
            memcpy(talk.unit, sound.data, length);
            dropOldest(sound, length);
        }
        saveUnit(line.dumpStream, talk, length, "AudTB", chan);
        return length;
    };
    if (getTalk(chan, talk, data, len, sampleRate, readUnit) == 0)
        return 0;
    if (!isOver)
        return -1;
    talk.decoder.fillUp(dsp::audioFrameBytes(talk.sampleRate));
    return getTalk(chan, talk, data, len, sampleRate, readUnit);
}

i32 Audio_drvGiveUpTBData(u32 chan)
{
    AUDIO_STREAM_SOUND &sound = g_stAudioDrvStatus.dnLine[chan].stAudTbDn;
    streamTalk[chan].decoder.restart();
    streamTalk[chan].isGivenUp = true;
    std::lock_guard guard(sound.lock);
    const bool isWhole = sound.enType == AUDIO_ENC_TYPE_AAC;
    dropOldest(sound, isWhole ? sound.fill : dsp::alignDown(sound.fill, unitLen));
    return 0;
}

// --- Talk from the host's ring -------------------------------------------------------------------

i32 Audio_drvGetSDKData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    SdkTalk &talk = sdkTalk[chan];
    if (line.sdkTbIsNew.exchange(0)) {
        talk.decoder.restart();
        talk.backlog = newBacklog(chan);
        talk.units = talk.frames = 0;
    }
    const u32 waitingUnits = SystemPrm_countTalkBackPool();
    talk.backlog.look(outputBacklog(chan, chan, AUDIO_MIX_TALKBACK) +
                      (talk.units ? u64(waitingUnits) * talk.frames * frameTime / talk.units : 0));
    auto readUnit = [&] {
        u32 length;
        if (SystemPrm_readTalkBackPool(chan, talk.unit, &length) != 0)
            return 0U;
        talk.enType = line.sdkTbEnType;
        talk.sampleRate = dsp::audioTalkRate(talk.enType);
        saveUnit(line.dumpStream, talk, length, "SdkTB", chan);
        talk.units++;
        return length;
    };
    while (getTalk(chan, talk, data, len, sampleRate, readUnit) == 0) {
        talk.frames++;
        if (!talk.backlog.dropsFrame())
            return 0;
    }
    return -1;
}

i32 Audio_drvGiveUpSDKData(u32 chan)
{
    SdkTalk &talk = sdkTalk[chan];
    talk.decoder.restart();
    talk.backlog.giveUp(dsp::soundAhead(chan, chan));
    u32 length;
    while (SystemPrm_readTalkBackPool(chan, talk.unit, &length) == 0)
        LOG_DEBUG("Audio SDK Giveup Data len:%d", length);
    return 0;
}

// --- What another channel hears ------------------------------------------------------------------

i32 Audio_drvGetLoopBackData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    const u32 source = line.loopSrc;
    AUDIO_LOOP_RING &ring = g_stAudioDrvStatus.upLine[source].loopRing;
    *sampleRate = g_stAudioDrvStatus.procPrm[source].upRate;
    *len = dsp::audioFrameBytes(*sampleRate);

    dsp::Backlog &backlog = loopBacklogs[chan];
    if (line.loopIsNew.exchange(0))
        backlog = newBacklog(chan);
    const u32 ahead = outputBacklog(chan, chan, AUDIO_MIX_LOOPBACK);

    std::lock_guard guard(ring.lock);
    const u32 waiting = waitingFrames(ring);
    backlog.look(ahead + (waiting > loopReserve ? (waiting - loopReserve) * frameTime : 0));
    while (waitingFrames(ring) > loopReserve) {
        *data = ring.slot[ring.rIdx]; // which its writer spares until the next call
        ring.rIdx = (ring.rIdx + 1) % ring.slotCnt;
        if (!backlog.dropsFrame())
            return 0;
    }
    return -1;
}

i32 Audio_drvGiveUpLoopBackData(u32 chan)
{
    const u32 source = g_stAudioDrvStatus.dnLine[chan].loopSrc;
    AUDIO_LOOP_RING &ring = g_stAudioDrvStatus.upLine[source].loopRing;
    loopBacklogs[chan].giveUp(dsp::soundAhead(chan, chan));
    std::lock_guard guard(ring.lock);
    if (waitingFrames(ring) > loopReserve)
        ring.rIdx = (ring.wIdx + ring.slotCnt - loopReserve) % ring.slotCnt;
    return 0;
}
