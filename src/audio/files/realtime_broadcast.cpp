/*
 * Plays an endless MP3 stream for each channel. A worker thread reads chunks from the host's
 * shared ring, decodes them and writes the sound into a PlayBuffer, from which the playback side
 * takes frames. One lock per channel covers the switch rtbcActive, the reading position and the
 * buffer's counts. Switching off or stopping resets the buffer, and its new session number makes
 * the worker give up the chunk it is working on.
 */
#include "audio/files/realtime_broadcast.h"

#include "audio/files/audio_broadcast.h"
#include "audio/files/play_buffer.h"
#include "audio/play/frame_decoder.h"
#include "platform/log.h"
#include "platform/worker.h"
#include "system/rings.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP", "audio_broadcast");

namespace {

constexpr u32 bufferFrames = 60; // 2.4 seconds
constexpr u32 emptyPause = 10;   // milliseconds

struct LiveBroadcast {
    std::mutex lock; // guards the reader of the host's ring, and what the buffer says
    dsp::PlayBuffer buffer;
    dsp::Worker worker;

    // Of the thread.
    AUDIO_CODEC_HNDL decoder;
    // Differs from the buffer's session after a reset, which tells playChunk() that the decoder
    // has seen another stream.
    u32 session; // of the decoder
};
LiveBroadcast broadcasts[AUDIO_CHN_MAX];

/** Converts what has come into the ring. Answers how long to wait for more. */
u32 playChunk(u32 chan)
{
    LiveBroadcast &broadcast = broadcasts[chan];
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    AUDIO_CODEC_HNDL &decoder = broadcast.decoder;
    u8 *chunk;
    u32 size, session;
    {
        std::lock_guard guard(broadcast.lock);
        // Sleeps until Audio_drvSetRealtimeBroadcastParam() wakes the worker.
        if (!line.rtbcActive)
            return SAL_WAIT_FOREVER;
        if (SystemPrm_readBroadcastSharedPool(chan, &chunk, &size) != 0)
            return emptyPause;
        // Read under the same lock as the chunk: a reset in between would otherwise give old bytes
        // the new session, and they would be heard.
        session = broadcast.buffer.session();
    }
    dsp::dumpAudio(line.dumpRtBroadcast, chunk, size, "Audio_RTBroadcast_chn%d.mp3", chan);
    if (session != broadcast.session)
        Audio_HalMP3DecDeInit(&decoder);
    broadcast.session = session;
    decoder.enType = AUDIO_ENC_TYPE_MP3;
    decoder.inAddr = chunk;
    decoder.inLen = size;
    // The chunk goes in once. Further turns have inLen 0 and fetch what the decoder still holds.
    // write() waits while the buffer is full, which also slows down the reading of the ring.
    do {
        decoder.outLen = 0;
        const i32 result = Audio_drvProcess(chan, &decoder);
        if (result == -1)
            LOG_ERROR("==== MP3 DEC failed <chan %d>!!!! =====", chan);
        if (result != 0)
            break;
        dsp::dumpAudio(line.dumpRtBroadcast, decoder.outAddr, decoder.outLen,
                       "Audio_RTBroadcast_chn%d.pcm", chan);
        line.dumpRtBroadcast.count += line.dumpRtBroadcast.enable != 0;
        // False means a reset, so the rest of this chunk is dropped; the next call picks up the
        // new session.
        if (!broadcast.buffer.write(session, {decoder.mp3SampleRate, decoder.mp3Channels},
                                    decoder.outAddr, decoder.outLen))
            break;
        decoder.inLen = 0;
    } while (decoder.hasMore);
    return 0;
}

void *Audio_drvRealtimeBroadcastThrMain(void *arg)
{
    const u32 chan = reinterpret_cast<u32>(arg);
    ENTER_THREAD("Audio_drvRealtimeBroadcastThrMain");
    for (u32 pause = 0; broadcasts[chan].worker.turn(pause);)
        pause = playChunk(chan);
    return nullptr;
}

/** Drops what has not been heard. A rewound ring is read from its first byte on. */
void dropSound(u32 chan, bool isRewound)
{
    // The caller holds the lock, or playChunk() could read the ring between the two steps. With
    // 900 as the host's write index, the reader moves to 900, or to 0 if the ring is rewound.
    broadcasts[chan].buffer.reset();
    SHARE_RING_INFO *rings;
    if (SystemPrm_getBroadcastShareBuf(&rings) == 0)
        dsp::publish(rings[chan].rIdx, isRewound ? 0 : dsp::observe(rings[chan].wIdx));
}

} // namespace

i32 Audio_drvBroadCastRealtimeInit(u32 chan)
{
    LiveBroadcast &broadcast = broadcasts[chan];
    // Buffer and decoder come before the thread, which uses both.
    if (!broadcast.buffer.create(broadcast.lock, bufferFrames, "AudBroadCast") ||
        !dsp::createDecoder(broadcast.decoder, "AudBroadCast", AUDIO_DEC_REALTIME_BROADCAST))
        return -1;
    return broadcast.worker.start(Audio_drvRealtimeBroadcastThrMain,
                                  reinterpret_cast<void *>(chan));
}

i32 Audio_drvSetRealtimeBroadcastParam(u32 chan, const AUDIO_BROADCAST_PRM *prm)
{
    LiveBroadcast &broadcast = broadcasts[chan];
    const bool isOn = prm->enable == 1;
    // The type matters only for switching on; a request to switch off passes with any.
    if (isOn && prm->enAudFileType != AUDIO_ENC_TYPE_MP3) {
        LOG_ERROR("Chan(%d), Not support file type: %d!!!", chan, prm->enAudFileType);
        return -1;
    }
    {
        std::lock_guard guard(broadcast.lock);
        if (!isOn)
            dropSound(chan, false);
        g_stAudioDrvStatus.dnLine[chan].rtbcActive = isOn;
    }
    // Woken after the switch is set, otherwise the worker could find it off and sleep on.
    if (isOn)
        broadcast.worker.wake();
    LOG_INFO("SetRealtimeBroadcast uiChn:%d Enable:%d EncodeType:%d", chan, prm->enable,
             prm->enAudFileType);
    return 0;
}

void dsp::stopRealtimeBroadcast(u32 chan)
{
    std::lock_guard guard(broadcasts[chan].lock);
    g_stAudioDrvStatus.dnLine[chan].rtbcActive = 0;
    dropSound(chan, true);
}

i32 Audio_drvGetRealtimeBroadcastData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    std::lock_guard guard(broadcasts[chan].lock);
    *data = broadcasts[chan].buffer.take();
    *len = dsp::audioFrameBytes(AUDIO_DEVICE_RATE);
    *sampleRate = AUDIO_DEVICE_RATE;
    // The frame is not copied: it is valid until the next take(), also one by
    // Audio_drvGiveUpRealtimeBroadcastData().
    return *data ? 0 : -1;
}

i32 Audio_drvGiveUpRealtimeBroadcastData(u32 chan)
{
    std::lock_guard guard(broadcasts[chan].lock);
    // Passes over one frame unheard, and frees the one handed out before. An empty buffer is no
    // failure.
    broadcasts[chan].buffer.take();
    return 0;
}
