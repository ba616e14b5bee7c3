#include "audio/stream_sound.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "audio/audio_status.h"
#include "pack/adts.h"
#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

struct Codec {
    u32 code; // the demultiplexer's
    AUDIO_ENC_TYPE enType;
};
constexpr Codec codecs[] = {
    {0x7110, AUDIO_ENC_TYPE_G711U}, {0x7111, AUDIO_ENC_TYPE_G711A}, {0x7221, AUDIO_ENC_TYPE_G722},
    {0x7262, AUDIO_ENC_TYPE_G726},  {0x2001, AUDIO_ENC_TYPE_AAC},
};

/** Frames of AAC tell their rate in a header, all others have that of talk. 0: none to play at. */
u32 findRate(u32 enType, const AUDIO_TB_DATA &frame)
{
    constexpr u32 lowest = 8000, highest = 48000;
    if (enType != AUDIO_ENC_TYPE_AAC)
        return dsp::audioTalkRate(enType);
    const u32 rate = dsp::adtsSampleRate({frame.data, frame.len});
    return rate >= lowest && rate <= highest ? rate : 0;
}

/**
 * How much may wait, with this frame at its end. It is heard late, so there is not much. But
 * senders put several frames of AAC into a packet, and of long ones a few have to be there as well.
 */
u32 mostWaiting(const AUDIO_TB_DATA &frame)
{
    constexpr u32 ofTalk = 2048;
    constexpr u32 twoPackets = 4096;
    constexpr u32 leastFrames = 4;
    if (dsp::adtsSampleRate({frame.data, frame.len}) == 0)
        return ofTalk;
    return std::clamp<u32>(leastFrames * frame.len, twoPackets, sizeof(AUDIO_STREAM_SOUND::data));
}

/** What comes next has nothing to do with what came before. The caller holds the lock. */
void beginStream(AUDIO_STREAM_SOUND &sound)
{
    sound.fill = 0;
    sound.isNew = 1;
    sound.isRefused = 0;
}

} // namespace

u32 dsp::findSoundType(u32 code)
{
    auto codec = std::ranges::find(codecs, code, &Codec::code);
    return codec == std::end(codecs) ? 0 : u32{codec->enType};
}

void dsp::playStreamSound(u32 chan, u32 output)
{
    AUDIO_STREAM_SOUND &sound = g_stAudioDrvStatus.dnLine[chan].stAudTbDn;
    sound.chan = output;
    sound.active = 1;
}

void dsp::endStreamSound(u32 chan)
{
    AUDIO_STREAM_SOUND &sound = g_stAudioDrvStatus.dnLine[chan].stAudTbDn;
    sound.active = 0;
    std::lock_guard guard(sound.lock);
    beginStream(sound);
}

bool dsp::canWaitForRoom(const AUDIO_TB_DATA &frame)
{
    if (frame.chan >= AUDIO_CHN_MAX)
        return false; // nobody hears it
    const u32 most = mostWaiting(frame);
    AUDIO_STREAM_SOUND &sound = g_stAudioDrvStatus.dnLine[frame.chan].stAudTbDn;
    std::lock_guard guard(sound.lock);
    return frame.len <= most && sound.fill + frame.len > most;
}

i32 Audio_drvDecPreviewStart(u32 chan)
{
    if (!dsp::hasAudioChannel(chan))
        return 0;
    dsp::playStreamSound(chan, 0);
    LOG_INFO("--------Dec Play Audio Start chan: %d-------", chan);
    return 0;
}

i32 Audio_drvDecPreviewStop(u32 chan)
{
    if (!dsp::hasAudioChannel(chan))
        return 0;
    dsp::endStreamSound(chan);
    LOG_INFO("--------Dec Play Audio Stop chan: %d-------", chan);
    return 0;
}

i32 Audio_drvTBDataExchange(u32 chan, const AUDIO_TB_DATA *frame)
{
    if (chan >= AUDIO_CHN_MAX) {
        LOG_ERROR("index(%u) error !!!", chan);
        return -1;
    }
    if (!frame)
        return -1;
    if (!dsp::hasAudioChannel(chan))
        return 0;
    AUDIO_STREAM_SOUND &sound = g_stAudioDrvStatus.dnLine[chan].stAudTbDn;
    const u32 enType = dsp::findSoundType(frame->codec);
    if (enType == 0) {
        std::unique_lock guard(sound.lock);
        const bool isTold = std::exchange(sound.isRefused, 1);
        guard.unlock();
        if (!isTold)
            LOG_ERROR("enType error: %x!!!", frame->codec);
        return -1;
    }
    const u32 sampleRate = findRate(enType, *frame);
    std::unique_lock guard(sound.lock);
    if (enType != sound.enType || (sampleRate != 0 && sampleRate != sound.sampleRate)) {
        beginStream(sound);
        sound.enType = enType;
        sound.sampleRate = sampleRate ? sampleRate : AUDIO_TALK_RATE;
    }
    const u32 fill = sound.fill;
    if (const u32 most = mostWaiting(*frame); frame->len > most || fill + frame->len > most) {
        guard.unlock();
        LOG_WARN("InLen:%d pPoolInfo->BufLen %d pPoolInfo->CurDataLen %d!!!!!!!!", frame->len,
                 sizeof(sound.data), fill);
        return 2;
    }
    memcpy(sound.data + fill, frame->data, frame->len);
    sound.fill += frame->len;
    sound.lastTime = SysHal_drvGettime();
    return 0;
}
