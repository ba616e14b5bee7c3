/*
 * Decides which streams carry sound and which packers that takes. Commands write the entries of
 * streamTbl in the shared status, and Audio_drvUpdateTbPackFlag() sums them up in the channel's
 * stAudTb for the distribution thread. When a stream loses its sound, the order matters: first its
 * entry changes, then the summary, and last endLastFrame() waits for a frame that may still be
 * under way with the old settings.
 */
#include "audio/talk/stream_carriers.h"

#include <algorithm>

#include "audio/audio_status.h"
#include "audio/audio_tsk.h"
#include "pack/cipher_drv.h"
#include "platform/log.h"
#include "system/init_para.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

// Covers both the reading of the entries and the storing of the sum; otherwise a slower command
// could overwrite a newer result with an older one.
std::mutex updateLock;

std::atomic<bool> startedStreams[AUDIO_CHN_MAX][DSP_STREAM_CNT]; // their pictures

struct Stream {
    u32 DSP_INIT_PARA::*packFlags;
    u32 packers;      // that its sound can have
    const char *text; // with the flags for RTP, PS and MP4
};
// Indexed by the stream's number. The third stream shares the flags of the sub stream, but its
// mask leaves it RTP and PS at most.
constexpr Stream streams[DSP_STREAM_CNT] = {
    {&DSP_INIT_PARA::mainPackFlag, STREAM_PACK_RTP | STREAM_PACK_RECORD,
     "---------- MAIN_STREAM_CHN  bNeedRtpPack: %d, bNeedPsPack: %d, bNeedMp4Pack: %d----------"},
    {&DSP_INIT_PARA::subPackFlag, STREAM_PACK_RTP | STREAM_PACK_RECORD,
     "---------- SUB_STREAM_CHN  bNeedRtpPack: %d, bNeedPsPack: %d, bNeedMp4Pack: %d ----------"},
    {&DSP_INIT_PARA::subPackFlag, STREAM_PACK_RTP | STREAM_PACK_PS,
     "---------- MAIN_STREAM_CHN  bNeedRtpPack: %d, bNeedPsPack: %d ----------"},
};

/** The packers of a stream's sound: as those of its pictures, but none without a pool. */
u32 findPackers(const DSP_INIT_PARA &para, u32 dev, u32 stream)
{
    // With RTP and the record flags set and a record pool of length 0, RTP alone is left.
    u32 packers = para.*streams[stream].packFlags & streams[stream].packers;
    if (para.recPool[stream][dev].TotalLen == 0 && packers & STREAM_PACK_RECORD) {
        LOG_WARN("Dev %d Chn %d PsBufTotalLen is %d! bNeedPsPack change into FALSE", dev, stream,
                 0);
        packers &= ~STREAM_PACK_RECORD;
    }
    if (para.netPool[stream][dev].TotalLen == 0 && packers & STREAM_PACK_RTP) {
        LOG_WARN("Dev %d Chn %d RtpBufTotalLen is %d! bNeedRtpPack change into FALSE", dev, stream,
                 0);
        packers &= ~STREAM_PACK_RTP;
    }
    return packers;
}

/** From the microphone or the line input. */
bool hasSound(u32 dev, u32 stream)
{
    return std::ranges::any_of(g_stAudioDrvStatus.upLine, [&](const AUDIO_UPLINE_CHN &up) {
        return up.streamTbl[dev][stream].enable != 0;
    });
}

void setStopped(u32 dev, u32 stream, bool isStopped)
{
    // The stream may carry the sound of either channel, so all of them are told.
    for (u32 chan = 0; chan < AUDIO_CHN_MAX; chan++) {
        g_stAudioDrvStatus.upLine[chan].streamTbl[dev][stream].isStopped = isStopped;
        Audio_drvUpdateTbPackFlag(chan);
    }
}

} // namespace

void dsp::endLastFrame(u32 dev, u32 stream)
{
    // Each lock is released again at once. Getting it means that a frame packed under it is
    // finished, and the next one sees the entry as it is now. Callers therefore have to change the
    // entry before they call.
    for (AUDIO_UPLINE_CHN &up : g_stAudioDrvStatus.upLine)
        std::lock_guard lastFrame(up.packLock);
    // Comes after the wait, so that a frame just being put into the cipher queue is already there.
    if (dev == 0) // only this camera's streams are enciphered
        Cipher_drvDropSound(stream);
}

i32 Audio_drvAudStreamInfoSet(u32 dev, u32 stream, const ENCODER_PARAM *prm)
{
    if (!prm || stream >= DSP_STREAM_CNT)
        return -1;
    AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[0];
    if (dev >= std::size(up.streamTbl)) // the USB camera has no sound
        return 0;
    const bool isNeeded =
        prm->streamType == ENCODER_STREAM_AUDIO || prm->streamType == ENCODER_STREAM_AUDIO_VIDEO;
    LOG_INFO("-------- Dev:%d, Chn:%d , bNeedAud: %d, streamType: %x --------", dev, stream,
             isNeeded, prm->streamType);
    const DSP_INIT_PARA &para = *SystemPrm_getDspInitPara();
    // Checked before any entry changes, so a refusal leaves the stream as it was. A stream without
    // sound may have any codec.
    if (isNeeded && !dsp::isTalkCodec(para.streamAudType)) {
        LOG_ERROR("streamAudType %d is not supported!", para.streamAudType);
        return -1;
    }
    const u32 packers = findPackers(para, dev, stream);
    AUDIO_STREAM_PACK &carrier = up.streamTbl[dev][stream];
    carrier.ps = (packers & STREAM_PACK_PS) != 0;
    carrier.mp4 = (packers & STREAM_PACK_MP4) != 0;
    carrier.rtp = (packers & STREAM_PACK_RTP) != 0;
    carrier.hasPictures = prm->streamType == ENCODER_STREAM_AUDIO_VIDEO;
    if (prm->streamType == ENCODER_STREAM_AUDIO)
        carrier.isStopped = 0; // a start would bring pictures, too
    // Set after the packers, so that a thread which sees the stream switched on finds them in
    // place.
    carrier.enable = isNeeded;
    LOG_INFO(streams[stream].text, carrier.rtp.load(), carrier.ps.load(), carrier.mp4.load());

    // Has to precede the update, which asks whether this codec can be sent.
    up.stAudTb.enType = para.streamAudType;
    // Also lifts an earlier Audio_drvEncPackStop() of channel 0; a stream that needs no sound
    // leaves such a stop in force.
    if (isNeeded)
        return Audio_drvEncPackStart(0);
    Audio_drvUpdateTbPackFlag(0);
    dsp::endLastFrame(dev, stream);
    return 0;
}

void Audio_drvStreamStart(u32 dev, u32 stream)
{
    if (dev >= AUDIO_CHN_MAX)
        return;
    startedStreams[dev][stream] = true;
    setStopped(dev, stream, false);
}

void Audio_drvStreamStop(u32 dev, u32 stream)
{
    // The exchange clears the mark in the same step. A stop goes on if the pictures had been
    // started or if sound is enabled, which covers a stream of sound alone; a repeated stop with
    // neither ends here.
    if (dev >= AUDIO_CHN_MAX ||
        (!startedStreams[dev][stream].exchange(false) && !hasSound(dev, stream)))
        return;
    setStopped(dev, stream, true);
    dsp::endLastFrame(dev, stream);
}

i32 Audio_drvEncPackStart(u32 chan)
{
    g_stAudioDrvStatus.upLine[chan].isPackStopped = 0;
    Audio_drvUpdateTbPackFlag(chan);
    LOG_INFO("--------Enc Capt Audio Start chan: %d-------", chan);
    return 0;
}

i32 Audio_drvEncPackStop(u32 chan)
{
    g_stAudioDrvStatus.upLine[chan].isPackStopped = 1;
    Audio_drvUpdateTbPackFlag(chan);
    LOG_INFO("--------Enc Capt Audio Stop chan: %d-------", chan);
    return 0;
}

void Audio_drvUpdateTbPackFlag(u32 chan)
{
    AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[chan];
    std::lock_guard guard(updateLock);
    // If one stream is on with RTP and another with PS, the channel gets rtp 1, ps 1 and mp4 0.
    // That says which formats to make, not who gets them: the packing looks at each stream's entry
    // again.
    u32 enable = 0, ps = 0, mp4 = 0, rtp = 0;
    for (const auto &camera : up.streamTbl)
        for (const AUDIO_STREAM_PACK &carrier : camera) {
            if (!carrier.isOn())
                continue;
            enable = 1;
            ps |= carrier.ps;
            mp4 |= carrier.mp4;
            rtp |= carrier.rtp;
        }
    up.stAudTb.psPack = ps;
    up.stAudTb.mp4Pack = mp4;
    up.stAudTb.rtpPack = rtp;
    // Stored last, when the formats are in place. A stopped channel or a codec it cannot send
    // switches it off, whatever the streams ask for.
    up.stAudTb.enable = enable && !up.isPackStopped && dsp::canSendSound(chan, up.stAudTb.enType);
}
