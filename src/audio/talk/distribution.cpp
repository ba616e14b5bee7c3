#include "audio/talk/distribution.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "audio/talk/dup_queue.h"
#include "audio/talk/mean_time.h"
#include "audio/talk/stream_packing.h"
#include "pack/adts.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "system/rings.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

constexpr u32 roomPause = 10; // milliseconds

/** Coded bytes until they fill two frames of the talk-back ring, which takes no less. */
struct TalkbackUnit {
    u8 data[2 * TALKBACK_FRAME_SIZE];
    u32 fill;
};

/** What a thread works with. */
struct Distribution {
    explicit Distribution(u32 channel) : chan(channel), up(g_stAudioDrvStatus.upLine[channel]) {}

    const u32 chan;
    AUDIO_UPLINE_CHN &up;
    AUDIO_DUP_FRAME frame = {};
    TalkbackUnit unit = {};
    dsp::MeanTime turnTime;

    // The listeners of this turn.
    bool isHostOn = false;
    bool areStreamsOn = false;
    bool isLoopOn = false;
};

/** Whether a switch has gone on since the last turn. */
bool goesOn(bool &isOn, const std::atomic<u32> &enable)
{
    const bool wasOn = std::exchange(isOn, enable != 0);
    return isOn && !wasOn;
}

/** A new listener gets nothing of what is left from the last one. */
void findListeners(Distribution &dist)
{
    AUDIO_UPLINE_CHN &up = dist.up;
    if (goesOn(dist.isHostOn, up.stSdkTb.enable)) {
        up.stSdkTbEnc.clearReq = 1;
        dist.unit.fill = 0;
    }
    if (goesOn(dist.areStreamsOn, up.stAudTb.enable))
        up.stAudTbEnc.clearReq = 1;
    if (goesOn(dist.isLoopOn, up.loopEnable)) {
        std::lock_guard guard(up.loopRing.lock);
        up.loopRing.wIdx = up.loopRing.rIdx;
    }
}

/**
 * How much earlier than its input a frame is to be played, in milliseconds: AAC's coder and decoder
 * each give a frame's sound only with the next one.
 */
u32 codecDelay(u32 enType, u32 sampleRate)
{
    return enType == AUDIO_ENC_TYPE_AAC ? 2 * dsp::aacFrameSamples * 1000 / sampleRate : 0;
}

/** False when the coder needs more samples first, or fails. */
bool encode(Distribution &dist, AUDIO_CODEC_HNDL &coder, u32 enType, dsp::CodedSound &coded)
{
    constexpr u32 frameMs = 1000 / AUDIO_FRAMES_PER_SECOND;
    const AUDIO_DUP_FRAME &frame = dist.frame;
    // The output begins with what the coder has kept of earlier frames.
    const u32 kept = coder.clearReq || coder.enType != enType ? 0 : coder.workFill;
    coder.enType = enType;
    coder.inAddr = frame.data;
    coder.inLen = frame.dataLen;
    const i32 result = Audio_drvProcess(dist.chan, &coder);
    if (result == 1)
        LOG_DEBUG("===== ENC_NEED_MORE_DATA !!!! =====");
    else if (result != 0)
        LOG_ERROR("==== ENC failed !!!! =====");
    if (result != 0)
        return false;
    const u32 sampleRate = frame.dataLen / sizeof(i16) * AUDIO_FRAMES_PER_SECOND;
    coded = {.data = coder.outAddr,
             .length = coder.outLen,
             .enType = enType,
             .sampleRate = sampleRate,
             .pts = frame.pts - kept * frameMs / frame.dataLen - codecDelay(enType, sampleRate)};
    return true;
}

void sendToHost(Distribution &dist)
{
    AUDIO_UPLINE_CHN &up = dist.up;
    dsp::CodedSound coded;
    if (!encode(dist, up.stSdkTbEnc, up.stSdkTb.enType, coded))
        return;
    dsp::dumpAudio(up.dumpStream, coded.data, coded.length, "Audio_UpLine_SdkTB_Chn%d.stream",
                   dist.chan);
    TalkbackUnit &unit = dist.unit;
    while (coded.length > 0) {
        const u32 part = std::min<u32>(coded.length, sizeof(unit.data) - unit.fill);
        memcpy(unit.data + unit.fill, coded.data, part);
        unit.fill += part;
        coded.data += part;
        coded.length -= part;
        if (unit.fill == sizeof(unit.data)) {
            std::lock_guard guard(up.packLock);
            if (up.stSdkTb.enable) // the host may have ended its talk meanwhile
                SystemPrm_writeTalkBackPool(dist.chan, unit.data, sizeof(unit.data));
            unit.fill = 0;
        }
    }
}

void sendToStreams(Distribution &dist)
{
    AUDIO_UPLINE_CHN &up = dist.up;
    dsp::CodedSound coded;
    if (!encode(dist, up.stAudTbEnc, up.stAudTb.enType, coded))
        return;
    dsp::dumpAudio(up.dumpStream, coded.data, coded.length, "Audio_UpLine_AudTB_Chn%d.stream",
                   dist.chan);
    dsp::packSound(dist.chan, coded);
}

/** False when the ring is full: its reader may still use the slot before rIdx. */
bool putIntoLoop(AUDIO_LOOP_RING &ring, const AUDIO_DUP_FRAME &frame)
{
    std::lock_guard guard(ring.lock);
    const u32 next = (ring.wIdx + 1) % ring.slotCnt;
    if (next == ring.rIdx)
        return false;
    memcpy(ring.slot[ring.wIdx], frame.data, frame.dataLen);
    ring.wIdx = next;
    return true;
}

/** Sends the frame to all listeners. */
void distribute(Distribution &dist)
{
    AUDIO_UPLINE_CHN &up = dist.up;
    const u32 start = SysHal_drvGettime();
    if (dist.isHostOn)
        sendToHost(dist);
    if (dist.areStreamsOn)
        sendToStreams(dist);
    up.dumpStream.count += up.dumpStream.enable != 0;
    if (dist.isLoopOn)
        while (up.loopEnable && !putIntoLoop(up.loopRing, dist.frame))
            SAL_msleep(roomPause);

    const u32 used = SysHal_drvGettime() - start;
    up.dupAudThrTime = dist.turnTime.add(used);
    LOG_DEBUG("<chan %d> audio dup use time %dms, average %dms", dist.chan, used,
              up.dupAudThrTime.load());
}

} // namespace

void *Audio_drvDupAudioThrMain(void *arg)
{
    const u32 chan = reinterpret_cast<uintptr_t>(arg);
    LOG_INFO("-----chan:%d-----", chan);
    ENTER_THREAD("Audio_drvDupAudioThrMain");
    Distribution dist(chan);
    for (u32 pause = 0; dist.up.dupThread.turn(pause);) {
        const bool hasFrame = dsp::takeDupFrame(chan, dist.frame);
        Audio_drvBackOut(chan);
        findListeners(dist);
        if (hasFrame)
            distribute(dist);
        else if (!dist.up.hasTalkListener())
            dist.turnTime = {};
        pause = hasFrame ? 0 : SAL_WAIT_FOREVER;
    }
    return nullptr;
}
