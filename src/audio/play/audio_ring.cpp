#include "audio/play/audio_ring.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "audio/files/ring_list.h"
#include "audio/files/wave_file.h"
#include "audio/play/frame_decoder.h"
#include "audio/play/play_end.h"
#include "audio/play/speech_play.h"
#include "audio/stereo.h"
#include "pack/adts.h"
#include "platform/align.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_ring");

namespace {

constexpr u32 ringBufLen = 1024 * 1024;
constexpr u32 unitLen = 640;  // in which a clip is counted
constexpr u32 tailFrames = 5; // of silence: behind them the output has played the clip

/** What a channel's AUDIO_RING does not tell of its clip. */
struct Clip {
    // With the ring's lock.
    u8 *ringBuf;
    u32 position; // of the next byte
    dsp::SampleFormat format;
    u32 stepLen; // bytes that are taken at a time
    bool isCoded;
    u32 playTime;
    u64 startTime;
    u32 tailCnt;
    u32 totalCnt;
    bool isNew;

    // Of the playback thread.
    dsp::FrameDecoder decoder;
    alignas(i16) u8 step[AUDIO_FRAME_MAX]; // a copy: the next clip overwrites the buffer
};
Clip clips[AUDIO_CHN_MAX];

using Bytes = std::span<const u8>;

/** `sampleRate`: of a codec that has one alone. */
template <u32 sampleRate = 0>
Bytes wholeFile(Bytes file, dsp::SampleFormat &format)
{
    format.sampleRate = sampleRate;
    return file;
}

Bytes aacFrames(Bytes file, dsp::SampleFormat &format)
{
    format.sampleRate = dsp::adtsSampleRate(file);
    return file;
}

/**
 * An MP3 file without its description (ID3). That can hold pictures, which the decoder would skip,
 * but so slowly that the ring comes seconds late.
 */
Bytes mp3Frames(Bytes file, dsp::SampleFormat &)
{
    constexpr u32 headerLen = 10; // ends with the length of the rest, 7 bits in each of 4 bytes
    if (file.size() < headerLen || memcmp(file.data(), "ID3", 3) != 0)
        return file;
    size_t length = 0;
    for (u8 byte : file.subspan(6, 4))
        length = length << 7 | (byte & 0x7F);
    return file.subspan(std::min(headerLen + length, file.size()));
}

struct ClipCoding {
    u32 enType;
    Bytes (*soundIn)(Bytes file, dsp::SampleFormat &format); // which a clip may tell of
    u32 stepLen; // 0: samples, which are taken frame by frame
};
constexpr ClipCoding codings[] = {
    {0, dsp::findSamples, 0},
    {AUDIO_CLIP_RAW, wholeFile<>, 0},
    {AUDIO_ENC_TYPE_G711U, wholeFile<>, unitLen},
    {AUDIO_ENC_TYPE_G711A, wholeFile<>, unitLen},
    {AUDIO_ENC_TYPE_G722, wholeFile<16000>, unitLen},
    {AUDIO_ENC_TYPE_G726, wholeFile<8000>, unitLen},
    {AUDIO_ENC_TYPE_AAC, aacFrames, unitLen},
    {AUDIO_ENC_TYPE_MP3, mp3Frames, 6 * unitLen}, // a frame can have more than one unit
};

/** The rate that the host tells. Of coded sound, an unusual one is taken for a mistake. */
u32 clipRate(const AUDIO_PLAY_PRM &prm, const ClipCoding &coding)
{
    const bool isCoded = coding.stepLen != 0;
    const bool isUsual =
        prm.sampleRate == 8000 || prm.sampleRate == 16000 || prm.sampleRate == 48000;
    if (isUsual || (!isCoded && prm.sampleRate != 0))
        return prm.sampleRate;
    if (prm.enType != AUDIO_ENC_TYPE_MP3) // which tells its own
        LOG_WARN("sample rate err %d, default: 8000!", prm.sampleRate);
    return 8000;
}

/** What is heard of a clip, and how it is coded. */
struct ClipSound {
    Bytes bytes;
    dsp::SampleFormat format; // of coded sound the rate alone
    const ClipCoding &coding;
};

/** Checks a clip whole, before it interrupts anything. */
std::optional<ClipSound> checkClip(u32 chan, const AUDIO_PLAY_PRM *prm)
{
    if (!dsp::hasAudioChannel(chan)) {
        LOG_ERROR("over AUD_CHN_IDX_MAX!");
        return {};
    }
    if (!prm) {
        LOG_ERROR("pBuf is Null");
        return {};
    }
    if (prm->audioDataLen > ringBufLen) {
        LOG_ERROR("APP to audioBuf too large %d. Must be less then %d.", prm->audioDataLen,
                  ringBufLen);
        return {};
    }
    if (prm->audioPlayType == 0) {
        LOG_ERROR("PlayType is 0x%x (AUDIO_PLAY_NON)!!!", prm->audioPlayType);
        return {};
    }
    auto coding = std::ranges::find(codings, prm->enType, &ClipCoding::enType);
    if (coding == std::end(codings)) {
        LOG_ERROR("encType %d is not supported!", prm->enType);
        return {};
    }
    const auto *file = static_cast<const u8 *>(prm->audioBuf);
    if (!file || prm->audioDataLen == 0) {
        LOG_ERROR("audioBuf: %p, audioDataLen: %d", prm->audioBuf, prm->audioDataLen);
        return {};
    }
    dsp::SampleFormat format = dsp::plainSamples;
    const Bytes sound = coding->soundIn({file, prm->audioDataLen}, format);
    if (format.sampleRate == 0)
        format.sampleRate = clipRate(*prm, *coding);
    if (sound.size() < blockBytes(format) || !dsp::isPlayable(format)) {
        LOG_ERROR("%zu bytes of sound can't be played! coding %#x, bits %d, channels %d, sample "
                  "rate %d",
                  sound.size(), format.coding, format.bits, format.channels, format.sampleRate);
        return {};
    }
    return ClipSound{sound, format, *coding};
}

void setClip(AUDIO_RING &ring, Clip &clip, const AUDIO_PLAY_PRM &prm, const ClipSound &sound)
{
    const auto &[bytes, format, coding] = sound;
    ring.enType = coding.enType;
    ring.dataLen = std::min<u32>(bytes.size(), dsp::alignDown(ringBufLen, unitLen));
    ring.frmNum = dsp::alignUp(ring.dataLen, unitLen) / unitLen;
    memcpy(clip.ringBuf, bytes.data(), ring.dataLen);
    clip.position = 0;
    clip.format = format;
    clip.isCoded = coding.stepLen != 0;
    clip.stepLen = clip.isCoded ? coding.stepLen
                                : format.sampleRate / AUDIO_FRAMES_PER_SECOND * blockBytes(format);
    clip.playTime = prm.playTime;
    clip.startTime = SAL_getTimeOfJiffies();
    clip.tailCnt = clip.totalCnt = 0;
    clip.isNew = true;
}

/** Takes what comes next; what the clip's end lacks is silence. Answers the length without it. */
u32 takeStep(AUDIO_RING &ring, Clip &clip)
{
    if (clip.decoder.codec.hasMore) // of the last step
        return 0;
    const u32 start = clip.position % ring.dataLen;
    const Bytes step = {clip.ringBuf + start, std::min(clip.stepLen, ring.dataLen - start)};
    clip.position = start + step.size();
    ring.loopCnt = dsp::alignUp(clip.position, unitLen) / unitLen;
    memset(clip.step, 0, sizeof(clip.step));
    if (clip.isCoded)
        memcpy(clip.step, step.data(), step.size());
    else
        dsp::readSamples(step, clip.format, reinterpret_cast<i16 *>(clip.step));
    return step.size();
}

bool isTimeUp(const Clip &clip)
{
    return clip.playTime != 0 && SAL_getTimeOfJiffies() - clip.startTime >= clip.playTime;
}

bool AudIsPlayEnd(const AUDIO_RING &ring, const Clip &clip)
{
    return isTimeUp(clip) ||
           (clip.playTime == 0 && clip.position == ring.dataLen && !clip.decoder.codec.hasMore);
}

/** Hands out a frame of what the last steps gave. The clip's last one can lack samples. */
bool takeDecoded(Clip &clip, u32 clipRate, void **data, u32 *len, u32 *sampleRate)
{
    const AUDIO_CODEC_HNDL &codec = clip.decoder.codec;
    const bool isMp3 = codec.enType == AUDIO_ENC_TYPE_MP3; // which tells its own format
    const bool isStereo = isMp3 && codec.mp3Channels == 2;
    *sampleRate = isMp3 ? codec.mp3SampleRate : clipRate;
    *len = dsp::audioFrameBytes(*sampleRate);
    const u32 length = isStereo ? 2 * *len : *len;
    if (codec.lastData && !codec.hasMore)
        clip.decoder.fillUp(length);
    *data = clip.decoder.take(length);
    if (*data && isStereo) {
        i16 right[AUDIO_FRAME_MAX / sizeof(i16)];
        auto *left = reinterpret_cast<i16 *>(clip.step);
        Audio_drvDoub2Sign(static_cast<i16 *>(*data), left, right, *len / sizeof(i16));
        *data = left;
    }
    return *data;
}

void saveStep(u32 chan, const void *step, u32 length)
{
    AUDIO_DUMP &dump = g_stAudioDrvStatus.dnLine[chan].dumpStream;
    if (!dump.enable)
        return;
    dsp::dumpAudio(dump, step, length, "Audio_DownLine_Ring_chn%d.stream", chan);
    dump.count++;
}

/** The clip was played: frees the speaker, so that the host can start the next one in the event. */
i32 endClip(u32 chan, std::unique_lock<std::mutex> &guard)
{
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    const u32 fileID = ring.fileID, loopCnt = ring.loopCnt, totalCnt = clips[chan].totalCnt;
    dsp::leaveSpeaker(chan);
    guard.unlock();
    LOG_INFO("<chan: %d> playEnd u32LoopCnt=%d, totalCnt: %d", chan, loopCnt, totalCnt);
    dsp::tellPlayEnd(chan, fileID, 1, AUDIO_PLAY_SOURCE_RING);
    return -1;
}

/** A clip plays: tells of what gave way to it. */
void tellTakeover(u32 chan, AUDIO_RANK rank, const dsp::CutOffSound &cutOff)
{
    if (cutOff.isSpeech)
        LOG_WARN("Interrupt last TTS Play! TTS playType:%#x priority:%d, Ring playType:%#x "
                 "priority:%d",
                 cutOff.speech.playType, cutOff.speech.priority, rank.playType, rank.priority);
    if (cutOff.ring.playType != 0)
        LOG_WARN("Interrupt last ring play! last playType:%#x priority:%d, curent playType:%#x "
                 "priority:%d",
                 cutOff.ring.playType, cutOff.ring.priority, rank.playType, rank.priority);
    dsp::tellCutOff(chan, cutOff);
}

} // namespace

// --- Who has the speaker -------------------------------------------------------------------------

dsp::CutOffSound dsp::clearSpeaker(u32 chan)
{
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    const CutOffSound cutOff = {ring.rank, ring.fileID, ring.ttsActive == 1, ring.ttsRank,
                                ring.ttsText};
    // Also what has cut off a file can be cut off while the host still sends the rest.
    const u32 interrupted = ring.fileID ? ring.fileID : ring.interruptFileID;
    leaveSpeaker(chan);
    ring.interruptFileID = interrupted;
    ring.ttsActive = 0;
    ring.ttsRank = {};
    return cutOff;
}

dsp::CutOffSound dsp::takeSpeaker(u32 chan, AUDIO_RANK rank, u32 fileID, bool isList)
{
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    const CutOffSound cutOff = clearSpeaker(chan);
    ring.rank = rank;
    ring.fileID = fileID;
    ring.ringQueMode = isList;
    ring.ringPlaying = 1;
    return cutOff;
}

void dsp::leaveSpeaker(u32 chan)
{
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    if (ring.ringQueMode)
        Audio_drvClearRingPlayFlag(chan);
    ring.ringPlaying = 0;
    ring.ringQueMode = 0;
    ring.rank = {};
    ring.fileID = ring.interruptFileID = 0;
    ring.enType = ring.dataLen = ring.frmNum = ring.loopCnt = 0;
}

i32 dsp::stopRing(u32 chan, bool isList)
{
    if (!hasAudioChannel(chan)) {
        LOG_ERROR("over AUD_CHN_IDX_MAX!");
        return -1;
    }
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    {
        std::lock_guard guard(ring.lock);
        if (ring.ringQueMode == isList)
            leaveSpeaker(chan);
    }
    LOG_INFO("=========================== Audio_drvStopPlayAudio chan %d =====================",
             chan);
    return 0;
}

void dsp::stopClip(u32 chan, u32 fileID)
{
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    std::lock_guard guard(ring.lock);
    if (!ring.ringQueMode && ring.fileID == fileID)
        leaveSpeaker(chan);
}

void dsp::tellCutOff(u32 chan, const CutOffSound &cutOff)
{
    if (cutOff.isSpeech)
        interruptSpeech(chan, cutOff.text);
    if (cutOff.ring.playType != 0)
        tellPlayEnd(chan, cutOff.fileID, 0, AUDIO_PLAY_SOURCE_RING);
}

// --- Clips ---------------------------------------------------------------------------------------

bool dsp::createRing(u32 chan)
{
    Clip &clip = clips[chan];
    if (allocOnce(clip.ringBuf, ringBufLen, "AudRing"))
        return clip.decoder.create("AudRing", true);
    LOG_ERROR("SAL_memAlloc err !");
    return false;
}

i32 Audio_drvSetPlayParam(u32 chan, const AUDIO_PLAY_PRM *prm)
{
    const std::optional<ClipSound> sound = checkClip(chan, prm);
    if (!sound)
        return -1;
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    Clip &clip = clips[chan];
    const AUDIO_RANK rank = {prm->audioPlayType, prm->priority};

    std::unique_lock guard(ring.lock);
    if (const AUDIO_RANK speech = ring.ttsRank; ring.ttsActive == 1 && rank < speech) {
        guard.unlock();
        LOG_WARN("The Ring priority is not enough to interrupt the current TTS Play !!!");
        LOG_WARN("Ring playType:%#x priority:%d, TTS playType:%#x priority:%d", rank.playType,
                 rank.priority, speech.playType, speech.priority);
        return -1;
    }
    if (const AUDIO_RANK running = ring.rank; rank < running) {
        guard.unlock();
        LOG_WARN("CHAN_UNREADY! Curent displayType %#x priority %d, DSP displayType %#x "
                 "priority %d",
                 rank.playType, rank.priority, running.playType, running.priority);
        return -1;
    }
    const dsp::CutOffSound cutOff = dsp::takeSpeaker(chan, rank, prm->fileID, false);
    setClip(ring, clip, *prm, *sound);
    const u32 dataLen = ring.dataLen, frmNum = ring.frmNum;
    const u64 startTime = clip.startTime;
    guard.unlock();

    LOG_INFO("Play: loopCnt %d; audioPlayType=%d, sampleRate=%d, PlayAoChan=%d, dataLen=%d, "
             "frmNum=%d, playTime=%d, startTime=%lld",
             0, rank.playType, sound->format.sampleRate, chan, dataLen, frmNum, prm->playTime,
             startTime);
    tellTakeover(chan, rank, cutOff);
    return 0;
}

i32 Audio_drvGetRingData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    Clip &clip = clips[chan];
    std::unique_lock guard(ring.lock);
    if (!ring.ringPlaying || ring.ringQueMode) // it was stopped, or a list has begun
        return -1;
    if (std::exchange(clip.isNew, false))
        clip.decoder.restart();
    clip.totalCnt++;
    const u32 clipRate = clip.format.sampleRate;
    if (clip.isCoded && !isTimeUp(clip) && takeDecoded(clip, clipRate, data, len, sampleRate))
        return 0;

    *data = clip.step;
    *sampleRate = clipRate;
    *len = dsp::audioFrameBytes(clipRate);
    if (AudIsPlayEnd(ring, clip)) {
        if (clip.tailCnt++ == tailFrames)
            return endClip(chan, guard);
        memset(clip.step, 0, *len);
        return 0;
    }
    const u32 stepLen = takeStep(ring, clip);
    if (!clip.isCoded)
        return 0;
    const u32 enType = ring.enType;
    clip.decoder.codec.lastData = clip.position == ring.dataLen;
    guard.unlock();

    saveStep(chan, clip.step, stepLen);
    const bool isDecoded = clip.decoder.decode(chan, enType, clip.step, stepLen, clipRate);
    return isDecoded && takeDecoded(clip, clipRate, data, len, sampleRate) ? 0 : -1;
}

// --- Stop and pause ------------------------------------------------------------------------------

i32 Audio_drvStopPlayAudio(u32 chan)
{
    if (Audio_drvStopQueRingPlayAudio(chan) != 0)
        LOG_ERROR("stop QUE ring play fail!");
    if (Audio_drvStopRingPlayAudio(chan) != 0)
        LOG_ERROR("stop ring play fail!");
    return 0;
}

i32 Audio_drvStopRingPlayAudio(u32 chan)
{
    return dsp::stopRing(chan, false);
}

i32 Audio_drvControlPlayAudio(u32 chan, const u32 *enable)
{
    if (!dsp::hasAudioChannel(chan) || !enable || *enable > 1) {
        LOG_ERROR("input error !");
        return -1;
    }
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    {
        std::lock_guard guard(ring.lock);
        if (ring.rank.playType == 0) // else it would be ended, with an event
            return -1;
        ring.ringPlaying = *enable;
    }
    LOG_INFO("Chan(%d), Control Play Audio %d  ", chan, *enable);
    return 0;
}
