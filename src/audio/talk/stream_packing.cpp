/*
 * Takes a coded frame and writes it to each stream in the format that stream asks for. packSound()
 * first gives the bare frame to the encryption, then has it packed as RTP, PS and MP4, as far as
 * stAudTb asks for them. RTP and PS share the channel's one output buffer, so a format is written
 * out before the next is packed. Audio_drvPackCreate() has to succeed before the first frame, and
 * Audio_drvBackOut() closes a recording after its switch or its stream has gone off.
 */
#include "audio/talk/stream_packing.h"

#include <algorithm>
#include <cstring>

#include "audio/audio_status.h"
#include "encode/venc_mp4.h"
#include "encode/venc_pack.h"
#include "pack/cipher_drv.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/init_para.h"
#include "system/stream_pools.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

struct Packers {
    u32 psHandle; // a packer, or VENC_NO_PACKER
    u32 rtpHandle;
    u32 packOutSize;
    // Also tells whether the channel has its packers: null before Audio_drvPackCreate() and again
    // after giveBack().
    u8 *packOutBuf;
    bool isRecording; // into the MP4 file of the channel's stream
};
Packers channelPackers[AUDIO_CHN_MAX];

constexpr u32 recordedStreams = 2; // main and sub: the third one's record pool gets no sound

bool createPackers(u32 chan, Packers &packers)
{
    const DSP_INIT_PARA &para = *SystemPrm_getDspInitPara();
    // One packer of a kind serves all streams of the channel, so it is made if either flag word
    // asks for it. A kind that neither wants keeps VENC_NO_PACKER.
    const u32 flags = para.mainPackFlag | para.subPackFlag;
    packers.packOutSize = dsp::packedSoundSize;
    packers.packOutBuf = static_cast<u8 *>(SAL_memAlloc(packers.packOutSize, "AudPackge"));
    if (!packers.packOutBuf) {
        LOG_ERROR("packOutputBuf SAL_memAlloc err ");
        return false;
    }
    if (flags & STREAM_PACK_PS) {
        LOG_INFO("Create Ps Handle!!!");
        if (Venc_drvMuxCreate(MUX_PS, &packers.psHandle) != 0) {
            LOG_ERROR("Ps Pack Create Failed !!!");
            return false;
        }
    }
    if (flags & STREAM_PACK_RTP) {
        LOG_INFO("Create RTP Handle!!!");
        if (Venc_drvMuxCreate(MUX_RTP, &packers.rtpHandle) != 0) {
            LOG_ERROR("RTP Pack Create Failed !!!");
            return false;
        }
    }
    // Made last, so no later step can fail and giveBack() has no MP4 packer to undo. A failure
    // anywhere here leaves what exists so far to the caller.
    if (flags & STREAM_PACK_MP4) {
        LOG_INFO("Create Mp4 Handle!!!");
        u32 ignored; // recordings find their packer by the stream
        if (dsp::createMp4Packer(0, chan, &ignored) != 0) {
            LOG_ERROR("Mp4 Pack Create Failed !!!");
            return false;
        }
    }
    return true;
}

void giveBack(Packers &packers)
{
    for (u32 handle : {packers.psHandle, packers.rtpHandle})
        if (handle != VENC_NO_PACKER)
            dsp::closePacker(handle);
    SAL_allocMemFree(packers.packOutBuf);
    // Clears the buffer's pointer too, so that the next start makes everything anew instead of
    // taking the channel for finished.
    packers = {};
}

// Leaves uiChan open: pack() sets it to the handle, so one description does for RTP and PS in
// turn.
MUX_IN_DATA_BUFF describe(const dsp::CodedSound &frame, const Packers &packers)
{
    MUX_IN_DATA_BUFF in = {};
    in.pNaluAddr[0] = frame.data;
    in.uiNaluLen[0] = frame.length;
    in.uiNaluNum = 1;
    in.uiAudioType = frame.enType;
    in.uiSampleRate = frame.sampleRate;
    in.uiFrameType = MUX_FRAME_AUDIO;
    in.u64Pts = frame.pts;
    in.pOutBuf = packers.packOutBuf;
    in.uiOutBufSize = packers.packOutSize;
    return in;
}

bool pack(MUX_IN_DATA_BUFF &in, u32 handle)
{
    in.uiChan = handle;
    i32 result = dsp::packFrame(in);
    if (result != 0)
        LOG_ERROR("MuxControl idx %d err %x", MUX_Process, result);
    return result == 0;
}

/** Hands the frame to each encryption of a stream that carries it live. */
void encrypt(AUDIO_UPLINE_CHN &up, const dsp::CodedSound &frame)
{
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
        const AUDIO_STREAM_PACK &carrier = up.streamTbl[0][stream];
        CIPHER_STREAM_SLOT *slot = nullptr;
        // The slot is asked for last, when all else speaks for sending: one that has been taken
        // must be handed on below.
        if (!carrier.isOn() || !carrier.rtp || Cipher_drvGetState(stream) != 1 ||
            Cipher_drvGetEmptyStreamData(stream, &slot) != 0)
            continue;
        slot->kind = CIPHER_KIND_AUDIO;
        slot->audioType = frame.enType;
        slot->timeStamp = frame.pts;
        // A longer frame is cut to what the slot holds, so the copy stays inside it.
        slot->dataLen = std::min(frame.length, CIPHER_DATA_SIZE);
        memcpy(slot->data, frame.data, slot->dataLen);
        std::lock_guard guard(up.packLock); // not before: the wait for a slot can be long
        // The stream may have ended during the wait. The slot still has to go through the queue,
        // so it goes marked as dropped. As this is decided under the lock, endLastFrame() can
        // count on no live sound being queued after it.
        slot->isDropped = !carrier.isOn();
        if (Cipher_drvPutFullStreamData(stream, slot) != 0)
            LOG_ERROR("Cipher_drvPutFullStreamData put data error!");
    }
}

void Audio_drvFrameRtpPack(u32 chan, MUX_IN_DATA_BUFF &in)
{
    const AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[chan];
    const u32 handle = channelPackers[chan].rtpHandle;
    if (handle == VENC_NO_PACKER) {
        LOG_ERROR("======= Rtp handle err ===========");
        return;
    }
    if (!pack(in, handle))
        return;
    dsp::dumpAudio(up.dumpPacked, in.pOutBuf, in.uiOutLen, "Audio_UpLine_Packed_Chn%d.rtp", chan);
    const NET_POOL_WRITE write = {in.pOutBuf, in.uiOutLen, 0};
    // Packed once, written many times: each stream that is on and wants RTP gets the same bytes. A
    // pool that fails is logged, and the others still get theirs.
    for (u32 dev = 0; dev < std::size(up.streamTbl); dev++)
        for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
            const AUDIO_STREAM_PACK &carrier = up.streamTbl[dev][stream];
            if (carrier.isOn() && carrier.rtp && SystemPrm_writeToNetPool(dev, stream, &write) != 0)
                LOG_ERROR("SystemPrm_writeToNetPool  err ");
        }
}

void Audio_drvFramePsPack(u32 chan, MUX_IN_DATA_BUFF &in)
{
    const AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[chan];
    const u32 handle = channelPackers[chan].psHandle;
    if (handle == VENC_NO_PACKER) {
        LOG_ERROR("===== ps Handle err ======");
        return;
    }
    if (!pack(in, handle))
        return;
    dsp::dumpAudio(up.dumpPacked, in.pOutBuf, in.uiOutLen, "Audio_UpLine_Packed_Chn%d.ps", chan);
    REC_POOL_WRITE write = {};
    write.data = in.pOutBuf;
    write.length = in.uiOutLen;
    for (u32 dev = 0; dev < std::size(up.streamTbl); dev++)
        for (u32 stream = 0; stream < recordedStreams; stream++) {
            const AUDIO_STREAM_PACK &carrier = up.streamTbl[dev][stream];
            // Beside pictures, sound has to wait until the stream has a recorded key frame. A
            // stream of sound alone has none to wait for and is written at once.
            if (!carrier.isOn() || !carrier.ps ||
                (carrier.hasPictures && !dsp::hasRecordedKey(dev, stream)))
                continue;
            if (SystemPrm_writeRecPool(dev, stream, &write) != 0) {
                LOG_ERROR("SystemPrm_writeRecPool err");
                return;
            }
        }
}

/** Into the file of the channel's own stream, while the debug shell lets it record. */
void Audio_drvFrameMp4Pack(u32 chan, MUX_IN_DATA_BUFF &in)
{
    AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[chan];
    // The channel's number serves as the stream's number: channel 0 records with stream 0 of the
    // first camera, channel 1 with stream 1.
    const AUDIO_STREAM_PACK &carrier = up.streamTbl[0][chan];
    bool &isRecording = channelPackers[chan].isRecording;
    if (!up.dumpPacked.enable || !carrier.isOn() || !carrier.mp4)
        return;
    if (!dsp::isFilmSound(in.uiAudioType)) {
        // Shared by all channels; the exchange lets a single thread log this, once for the whole
        // run, and not with every frame.
        static std::atomic<bool> isTold;
        if (!isTold.exchange(true))
            LOG_WARN("MP4 takes no sound of type %d, only the pictures are recorded",
                     in.uiAudioType);
        return;
    }
    // The file is begun with the first frame that fits, not when recording is switched on.
    if (!isRecording)
        isRecording = dsp::beginMp4(0, chan, VENC_MP4_SOUND) == 0;
    // Switching off keeps a failure from repeating with every frame. After a failed append
    // isRecording stays set, so Audio_drvBackOut() still closes the file; after a failed begin
    // there is nothing to close.
    if (!isRecording || dsp::appendMp4(0, chan, in) == -1)
        up.dumpPacked.enable = 0; // as when the pictures have ended the file
}

} // namespace

i32 Audio_drvPackCreate(u32 chan)
{
    Packers &packers = channelPackers[chan];
    if (packers.packOutBuf) // a later step of the start has failed
        return 0;
    // Comes before any step that can fail, because giveBack() closes every handle that is not
    // VENC_NO_PACKER.
    packers.psHandle = packers.rtpHandle = VENC_NO_PACKER;
    if (createPackers(chan, packers))
        return 0;
    giveBack(packers);
    return -1;
}

void dsp::packSound(u32 chan, const CodedSound &frame)
{
    AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[chan];
    // Has to stay outside the lock below: encrypt() takes packLock itself, and its wait for a slot
    // would hold up endLastFrame().
    encrypt(up, frame);
    MUX_IN_DATA_BUFF in = describe(frame, channelPackers[chan]);
    // Held over the packing and all writes, so whoever gets the lock next knows that the frame has
    // reached its pools.
    std::lock_guard guard(up.packLock);
    if (up.stAudTb.rtpPack)
        Audio_drvFrameRtpPack(chan, in);
    if (up.stAudTb.psPack)
        Audio_drvFramePsPack(chan, in);
    if (up.stAudTb.mp4Pack)
        Audio_drvFrameMp4Pack(chan, in);
    up.dumpPacked.count += up.dumpPacked.enable != 0;
}

void Audio_drvBackOut(u32 chan)
{
    AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[chan];
    bool &isRecording = channelPackers[chan].isRecording;
    // Goes on only for a file that is open and whose switch or stream is off; otherwise the
    // recording continues.
    if (!isRecording || (up.dumpPacked.enable && up.streamTbl[0][chan].isOn()))
        return;
    // If only the stream has ended, the switch is still on. Left so, the first frame after a
    // restart would begin another file.
    up.dumpPacked.enable = 0;
    isRecording = false;
    dsp::closeMp4(0, chan, VENC_MP4_SOUND);
}
