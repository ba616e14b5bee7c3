// There is one synthesiser: a new text ends the one before it, wherever that was spoken.
#include "audio/play/speech_play.h"

#include "audio/audio_status.h"
#include "audio/play/audio_ring.h"
#include "platform/log.h"
#include "speech/audio_tts.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

/** Held while speech is given a text, loses it or speaks. The ring's locks are taken within it. */
std::mutex textLock;
u32 textCnt; // texts that speech has taken

/** Whether the ring that plays must not be cut off. */
bool isOutranked(AUDIO_RANK rank, const AUDIO_RING &ring)
{
    return ring.ringPlaying && rank < ring.rank;
}

i32 refuse(AUDIO_RANK rank, AUDIO_RANK ringRank)
{
    LOG_WARN("the TTS priority is not enough to interrupt the current Ring Play !!!");
    LOG_WARN("TTS playType:%#x priority:%d, Ring playType:%#x priority:%d", rank.playType,
             rank.priority, ringRank.playType, ringRank.priority);
    return -1;
}

void endSpeech(AUDIO_RING &ring)
{
    ring.ttsActive = 0;
    ring.ttsRank = {};
    if (ring.rank.playType == 0) // else a ring has the speaker, and may have cut off the file
        ring.interruptFileID = 0;
}

/** Lets a channel speak the new text. Answers the ring that gives way; a paused one waits. */
dsp::CutOffSound beginSpeech(u32 chan, AUDIO_RANK rank, u32 sampleRate)
{
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    dsp::CutOffSound cutOff = {};
    if (ring.ringPlaying)
        cutOff = dsp::clearSpeaker(chan);
    ring.ttsRank = rank;
    ring.ttsRate = sampleRate == 8000 ? 8000 : 16000;
    ring.ttsText = textCnt;
    ring.ttsActive = 1;
    return cutOff;
}

} // namespace

i32 Audio_drvTTSParamSet(u32 chan, const AUDIO_TTS_PRM *prm)
{
    if (!prm || !dsp::hasAudioChannel(chan))
        return -1;
    const bool isPlayed = prm->mode == AUDIO_TTS_PLAY;
    const AUDIO_RANK rank = {prm->playType, prm->priority};
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    std::unique_lock textGuard(textLock);
    if (isPlayed) {
        std::unique_lock guard(ring.lock);
        if (const AUDIO_RANK ringRank = ring.rank; isOutranked(rank, ring)) {
            guard.unlock();
            return refuse(rank, ringRank);
        }
    }
    if (i32 result = Audio_ttsParamSet(prm)) {
        LOG_ERROR("Audio_ttsParamSet err %d", result);
        return -1;
    }
    textCnt++;
    for (AUDIO_DNLINE_CHN &line : g_stAudioDrvStatus.dnLine) {
        if (isPlayed && &line.ring == &ring) // its text gives way below
            continue;
        std::lock_guard guard(line.ring.lock);
        endSpeech(line.ring);
    }
    if (!isPlayed)
        return 0;
    std::unique_lock guard(ring.lock);
    if (const AUDIO_RANK ringRank = ring.rank; isOutranked(rank, ring)) { // it has just begun
        endSpeech(ring);
        guard.unlock();
        Audio_ttsInterrupt(chan);
        return refuse(rank, ringRank);
    }
    const dsp::CutOffSound cutOff = beginSpeech(chan, rank, prm->sampleRate);
    guard.unlock();
    textGuard.unlock(); // within the event a host may speak the next text
    dsp::tellCutOff(chan, cutOff);
    return 0;
}

void dsp::interruptSpeech(u32 chan, u32 text)
{
    std::lock_guard guard(textLock);
    if (text == textCnt)
        Audio_ttsInterrupt(chan);
}

i32 Audio_drvGetTTSData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    // While speech is given a text, nobody knows yet whose the next frame is.
    std::unique_lock textGuard(textLock, std::try_to_lock);
    if (!textGuard)
        return -1;
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    {
        std::lock_guard guard(ring.lock);
        if (!ring.ttsActive) // another channel speaks by now
            return -1;
        *len = dsp::audioFrameBytes(ring.ttsRate);
    }
    u32 isLast = 0;
    i32 result = Audio_ttsSendData(data, *len, &isLast, sampleRate);
    if (result == 0 && isLast) {
        std::lock_guard guard(ring.lock);
        endSpeech(ring);
    }
    return result;
}
