#include "audio/stream_sound.h"

#include <algorithm>
#include <cstring>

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

/** How long a frame of AAC sounds, in microseconds; 0 for other sound, and without a header. */
u32 aacTime(u32 enType, const AUDIO_TB_DATA &frame)
{
    const u32 rate =
        enType == AUDIO_ENC_TYPE_AAC ? dsp::adtsSampleRate({frame.data, frame.len}) : 0;
    return rate ? 1'000'000 * dsp::aacFrameSamples / rate : 0;
}

/** How many bytes may wait, with a frame at their end that sounds so long. */
u32 mostBytes(u32 time)
{
    constexpr u32 ofTalk = 2048;
    return time ? sizeof(AUDIO_STREAM_SOUND::data) : ofTalk;
}

/**
 * Whether a frame may wait behind those that do. It is heard late, so these are not many. But
 * senders put up to 0.7 s of AAC into a packet, of which the output takes 0.3 s at once.
 */
bool hasRoom(const AUDIO_STREAM_SOUND &sound, const AUDIO_TB_DATA &frame, u32 time)
{
    constexpr u32 mostTime = 400'000;
    const u32 most = mostBytes(time);
    return frame.len <= most && sound.fill + frame.len <= most &&
           (sound.fill == 0 || sound.time + time <= mostTime);
}

/** What comes next has nothing to do with what came before. The caller holds the lock. */
void beginStream(AUDIO_STREAM_SOUND &sound)
{
    sound.fill = sound.time = 0;
    sound.isNew = 1;
}

} // namespace

u32 dsp::findSoundType(u32 code)
{
    auto codec = std::ranges::find(codecs, code, &Codec::code);
    return codec == std::end(codecs) ? 0 : u32{codec->enType};
}

const char *dsp::findSoundFault(const AUDIO_TB_DATA &frame)
{
    const u32 enType = findSoundType(frame.codec);
    if (enType == 0)
        return "its sound is in a codec that is not played";
    if (findRate(enType, frame) == 0 && adtsSampleRate({frame.data, frame.len}) != 0)
        return "its sound has less than 8,000 or more than 48,000 samples a second";
    return nullptr;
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
    const u32 time = aacTime(dsp::findSoundType(frame.codec), frame);
    AUDIO_STREAM_SOUND &sound = g_stAudioDrvStatus.dnLine[frame.chan].stAudTbDn;
    std::lock_guard guard(sound.lock);
    return frame.len <= mostBytes(time) && !hasRoom(sound, frame, time);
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
    const u32 time = aacTime(enType, *frame);
    const u32 fill = sound.fill;
    if (!hasRoom(sound, *frame, time)) {
        guard.unlock();
        LOG_WARN("InLen:%d pPoolInfo->BufLen %d pPoolInfo->CurDataLen %d!!!!!!!!", frame->len,
                 sizeof(sound.data), fill);
        return 2;
    }
    memcpy(sound.data + fill, frame->data, frame->len);
    sound.fill += frame->len;
    sound.time += time;
    sound.lastTime = SysHal_drvGettime();
    return 0;
}
