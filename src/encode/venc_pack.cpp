// From one encoded frame to program stream, MP4 and RTP in the host's pools. The packers read the
// encoder's own buffer; each writes into the channel's output buffer, from where the pool copies.
#include "encode/venc_pack.h"

#include <algorithm>
#include <cstdio>

#include "encode/sources/venc_crop.h"
#include "encode/venc_drv.h"
#include "encode/venc_mp4.h"
#include "pack/cipher_drv.h"
#include "pack/mux.h"
#include "pack/vca_venc.h"
#include "pack/video_codec.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/init_para.h"
#include "system/rings.h"
#include "system/stream_pools.h"

// Turns each encoded frame into the formats that its stream asks for and delivers them.
// Venc_drvPackCreate opens the packers and one output buffer; Venc_drvFramePack then describes a
// frame once and takes that one descriptor through program stream, MP4 and RTP in turn. The output
// buffer is reused, so a result has to be copied into its pool before the next packer runs.
// packFaces relies on the stamp and size that the frame has left in the channel. The MP4 packers
// lie in a global table, because sound uses them too and they outlast the channel.
LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

// createMp4Packer indexes this directly, so callers must keep dev below VENC_DEV_MAX and sub below
// DSP_STREAM_CNT.
VENC_MP4_PACKER gstMuxMp4DrvCtrl[VENC_DEV_MAX][DSP_STREAM_CNT];

namespace {

// --- Packers -----------------------------------------------------------------------------------

/** What a failed creation has taken so far; the MP4 packer stays with its stream. */
void giveBack(VENC_PACKERS &packers)
{
    // The handle decides, not the flag: createPackers raises a flag before it has the packer, so
    // after a failure the flag may be 1 with nothing to close.
    if (packers.psHandle != VENC_NO_PACKER)
        dsp::closePacker(packers.psHandle);
    if (packers.rtpHandle != VENC_NO_PACKER)
        dsp::closePacker(packers.rtpHandle);
    packers = {};
}

// Stops at the first failure and leaves what it has opened to giveBack. The output buffer comes
// last, which is why giveBack has no buffer to free; a step added after the allocation would have
// to free it.
i32 createPackers(u32 dev, u32 sub, const VENC_PACK_FLAGS &flags, VENC_PACKERS &packers)
{
    if (flags.ps) {
        LOG_WARN("Create Ps ChanHandle!!!");
        packers.psFlag = 1;
        if (Venc_drvMuxCreate(MUX_PS, &packers.psHandle) != 0) {
            LOG_ERROR("Ps Pack Create Failed !!!");
            return -1;
        }
        LOG_INFO("Mux created, PsHandle:%d", packers.psHandle);
    }
    if (flags.rtp) {
        packers.rtpFlag = 1;
        if (Venc_drvMuxCreate(MUX_RTP, &packers.rtpHandle) != 0) {
            LOG_ERROR("RTP Pack Create Failed !!!");
            return -1;
        }
        LOG_INFO("Mux created, RtpHandle:%d", packers.rtpHandle);
    }
    if (flags.mp4) {
        LOG_WARN("Create Mp4 ChanHandle!!!");
        packers.mp4Flag = 1;
        if (dsp::createMp4Packer(dev, sub, &packers.mp4Handle) != 0) {
            LOG_ERROR("Mp4 Pack Create Failed !!!");
            return -1;
        }
        LOG_INFO("Mux created, Mp4Handle:%d", packers.mp4Handle);
    }

    // Has to hold a whole packed frame, as the packers get this size as their limit in
    // uiOutBufSize.
    packers.outBufSize = dsp::packedPictureSize;
    packers.outBuf = static_cast<u8 *>(SAL_memAlloc(packers.outBufSize, "VencMuxOutBuf"));
    if (!packers.outBuf) {
        LOG_ERROR("packOutputBuf malloc err ");
        return -1;
    }
    return 0;
}

// --- Description of a frame --------------------------------------------------------------------

/** The units of the channel's last frame, as their number tells what it is. */
i32 describeUnits(const VENC_CHN &chn, MUX_IN_DATA_BUFF &in)
{
    const VENC_FRAME_INFO &frame = chn.frame;
    // The codec decides how the units are read: a still picture is one unit that stands for
    // itself, while a film frame may bring parameter sets along.
    const dsp::VideoCodec *codec = dsp::findVideoCodec(chn.prm.videoType);
    if (!codec) {
        LOG_ERROR("unknow type ");
        return -1;
    }
    in.uiNaluNum = 1;
    if (!codec->isFilm()) {
        if (frame.uiNaluNum != 1) {
            LOG_ERROR("NaluNum %d err", frame.uiNaluNum);
            LOG_ERROR("Venc_drvSetH264MuxInfo err");
            return -1;
        }
        // Each still picture can be decoded alone, so it counts as a key frame.
        in.pNaluAddr[0] = frame.jpeg.addr;
        in.uiNaluLen[0] = frame.jpeg.len;
        in.bKeyFrame = 1;
        return 0;
    }
    in.pNaluAddr[0] = frame.data.addr;
    in.uiNaluLen[0] = frame.data.len;
    in.uiFrameType = MUX_FRAME_OTHER;
    // The number of units is the only sign of a key frame here. If the codec's keyFrameUnits were
    // 4, a frame of 1 unit would stay MUX_FRAME_OTHER without parameter sets, while one of 4 or 5
    // would become a key frame and be passed on as 4 units.
    if (frame.uiNaluNum >= codec->keyFrameUnits) {
        in.pVpsAddr = frame.vps.addr;
        in.uiVpsLen = frame.vps.len;
        in.pSpsAddr = frame.sps.addr;
        in.uiSpsLen = frame.sps.len;
        in.pPpsAddr = frame.pps.addr;
        in.uiPpsLen = frame.pps.len;
        in.uiFrameType = MUX_FRAME_KEY;
        in.bKeyFrame = 1;
        in.uiNaluNum = codec->keyFrameUnits;
    }
    return 0;
}

i32 describeFrame(VENC_CHN &chn, MUX_IN_DATA_BUFF &in)
{
    // Comes before the clock is asked, so that a frame refused here doesn't advance the stream's
    // time.
    if (describeUnits(chn, in) != 0)
        return -1;
    if (chn.frame.fps == 0) {
        LOG_ERROR("Fps %d,pRemainCnt %p, err", chn.frame.fps, static_cast<void *>(&chn.time));
        return -1;
    }
    // Taken once per frame and kept in the channel: program stream, MP4, RTP and the later face
    // packets must all carry the same stamp, or players could not match them.
    chn.frame.timeStamp = chn.time.next(chn.frame.fps, SAL_getTimeOfJiffies());
    in.bVideo = 1;
    in.uiWidth = chn.frame.width;
    in.uiHeight = chn.frame.height;
    in.uiFps = chn.frame.fps;
    in.uiVideoType = chn.prm.videoType;
    in.uiAudioType = SystemPrm_getDspInitPara()->streamAudType;
    in.u64Pts = chn.frame.timeStamp;
    in.bPrintInfo = chn.printPackInfo;
    // A default for the packers that follow; the descriptor carries buffer and size together, so
    // change them only as a pair.
    in.pOutBuf = chn.packers.outBuf;
    in.uiOutBufSize = chn.packers.outBufSize;
    return 0;
}

// --- Into the pools ----------------------------------------------------------------------------

/** Appends a packed frame to a debug file. */
void savePacked(const VENC_CHN &chn, const char *suffix, const MUX_IN_DATA_BUFF &packed)
{
    char path[64];
    // For camera 0, stream 1 and the suffix "ps" the file is venc_stream_0_1.ps in the data
    // folder. A path longer than the array would be cut by snprintf, not overflow it.
    snprintf(path, sizeof(path), "%svenc_stream_%d_%d.%s", dsp::dataFolder, chn.DevChan,
             chn.SubChan, suffix);
    SAL_WriteFile(path, packed.pOutBuf, packed.uiOutLen);
}

i32 packPs(VENC_CHN &chn, MUX_IN_DATA_BUFF &in)
{
    in.uiChan = chn.packers.psHandle;
    if (i32 result = dsp::packFrame(in)) {
        LOG_ERROR("MuxControl idx %d err %#x", MUX_Process, result);
        return -1;
    }
    if (chn.savePs)
        savePacked(chn, "ps", in);
    // Must come before anything else uses the output buffer, since the pool takes its bytes from
    // there.
    const i32 result = dsp::recordPacked(chn.DevChan, chn.SubChan, in);
    // Set only once the pool has accepted the key frame, and not cleared here again. A failed
    // write leaves it as it was, so hasRecordedKey doesn't promise a frame that isn't there.
    if (result == 0 && in.bKeyFrame)
        chn.hasRecordedKey = 1;
    return result;
}

/** Hands the frame to the encryption of the first camera's streams; longer ones are cut. */
void encrypt(const VENC_CHN &chn, const MUX_IN_DATA_BUFF &in)
{
    // Copies at most `capacity` bytes and answers how many, so that the stored length matches the
    // stored bytes: 150 bytes into room for 100 give 100.
    auto copy = [](u8 *to, u32 capacity, const u8 *from, u32 length) {
        length = std::min(length, capacity);
        SAL_memCpy(to, from, length);
        return length;
    };
    CIPHER_STREAM_SLOT *slot = nullptr;
    // With the encryption in another state or no empty slot, the frame is left out without a log
    // line, and RTP goes on regardless.
    if (Cipher_drvGetState(chn.SubChan) != 1 ||
        Cipher_drvGetEmptyStreamData(chn.SubChan, &slot) != 0)
        return;
    slot->kind = chn.frame.frameType;
    slot->audioType = in.uiAudioType;
    slot->timeStamp = in.u64Pts;
    slot->dataLen = copy(slot->data, CIPHER_DATA_SIZE, in.pNaluAddr[0], in.uiNaluLen[0]);
    // The parameter sets are written for H.264 key frames only, so `kind` tells whether those
    // fields belong to this frame.
    if (slot->kind == VENC_FRAME_H264_I) {
        slot->spsLen = copy(slot->sps, sizeof(slot->sps), in.pSpsAddr, in.uiSpsLen);
        slot->ppsLen = copy(slot->pps, sizeof(slot->pps), in.pPpsAddr, in.uiPpsLen);
    }
    // From a successful Get on, there is no way out of this function but through here; an early
    // return in between would keep the slot from the queue.
    if (Cipher_drvPutFullStreamData(chn.SubChan, slot) != 0)
        LOG_ERROR("Cipher_drvPutFullStreamData put data error!");
}

i32 packRtp(VENC_CHN &chn, MUX_IN_DATA_BUFF &in)
{
    // Takes the encoder's own units, not the RTP packets, so it doesn't depend on the packer's
    // success below.
    if (chn.DevChan == 0)
        encrypt(chn, in);
    in.uiChan = chn.packers.rtpHandle;
    if (i32 result = dsp::packFrame(in)) {
        LOG_ERROR("MuxControl idx %d err %x", MUX_Process, result);
        return -1;
    }
    if (chn.saveRtp)
        savePacked(chn, "rtp", in);
    NET_POOL_WRITE write = {in.pOutBuf, in.uiOutLen, 1};
    if (SystemPrm_writeToNetPool(chn.DevChan, chn.SubChan, &write) != 0) {
        LOG_ERROR("writeToNetPool ERROR !");
        return -1;
    }
    return 0;
}

// Measures the frame rate over windows of a minute. CurFps keeps the last window's value until the
// next one is full: 1500 frames in a window give 25, and 1490 give 24, as the division drops the
// rest.
i32 countFrame(VENC_FPS_STAT &stat)
{
    constexpr u64 windowUs = 60'000'000;
    constexpr u32 windowSeconds = 60;
    // Counted before the clock is read, so that a failing clock doesn't lose the frame from the
    // total.
    stat.outFrameCnt++;
    u64 now;
    if (SAL_getCurrentTimeUs(&now) != 0) {
        LOG_ERROR("getCurrentTime ERROR !");
        return -1;
    }
    if (now - stat.startTime >= windowUs) {
        // windowSeconds must stay the same span as windowUs, or the rate is wrong by their ratio.
        stat.CurFps = (stat.outFrameCnt - stat.startCnt) / windowSeconds;
        stat.startTime = now;
        stat.startCnt = stat.outFrameCnt;
    }
    return 0;
}

} // namespace

i32 dsp::createMp4Packer(u32 dev, u32 sub, u32 *handle)
{
    VENC_MP4_PACKER &packer = gstMuxMp4DrvCtrl[dev][sub];
    // The lock is made once and stays, even if the packer's creation then fails; the next caller
    // finds it and tries the packer again.
    if (!packer.lock && SAL_mutexCreate(SAL_MUTEX_NORMAL, &packer.lock) != 0)
        return -1;
    MutexGuard guard(packer.lock);
    // Checked under the lock, so that of video and audio only one creates the packer and both get
    // the same handle.
    if (!packer.isCreated) {
        if (Venc_drvMuxCreate(MUX_MP4, &packer.handle) != 0)
            return -1;
        packer.isCreated = 1;
    }
    *handle = packer.handle;
    return 0;
}

// Call it after Venc_drvFramePack has handled the frame, since the stamp, width and height are
// read from there. It hands on the same output buffer, so it must not overlap with the packing of
// a frame.
void dsp::packFaces(const VENC_CHN &chn)
{
    const VENC_PACKERS &packers = chn.packers;
    auto pools = findStreamPools(chn.DevChan, chn.SubChan);
    if (!pools)
        return;
    // A packer alone isn't enough: hasRtp and hasPs also need a pool with a length, the same
    // conditions under which Venc_drvFramePack writes the frame.
    const VCA_VENC_PICTURE picture = {
        .packChan = chn.slot,
        .devChan = chn.DevChan,
        .subChan = chn.SubChan,
        .width = chn.frame.width,
        .height = chn.frame.height,
        .part = findShownPart(chn),
        .timeStamp = chn.frame.timeStamp,
        .hasRtp = packers.rtpFlag && pools->net->TotalLen,
        .hasPs = packers.psFlag && pools->rec->TotalLen,
        .rtpHandle = packers.rtpHandle,
        .psHandle = packers.psHandle,
        .outBuf = packers.outBuf,
        .outBufSize = packers.outBufSize,
    };
    Vca_vencMakeAlgPack(&picture);
}

bool dsp::hasRecordedKey(u32 dev, u32 sub)
{
    const VENC_CHN *chn = findVencChannel(dev, sub);
    return !chn || chn->hasRecordedKey;
}

i32 dsp::recordPacked(u32 dev, u32 sub, const MUX_IN_DATA_BUFF &packed)
{
    REC_POOL_WRITE write = {};
    write.data = packed.pOutBuf;
    write.length = packed.uiOutLen;
    write.isVideo = 1;
    write.frameType = packed.bKeyFrame ? REC_FRAME_KEY : 0;
    SAL_getDateTime(&write.dateTime);
    write.time = u32(packed.u64Pts); // what the pool's key-frame index takes
    write.pts = packed.u64Pts;
    // The length moves up one bit and the lowest bit is set: 1000 packed bytes give 2001. The top
    // bit of uiOutLen would be lost, so a length must stay below 2^31.
    write.frameLength = packed.uiOutLen << 1 | 1;
    if (SystemPrm_writeRecPool(dev, sub, &write) != 0) {
        LOG_ERROR("writeRecPool ERROR !");
        return -1;
    }
    return 0;
}

i32 Venc_drvMuxCreate(u32 type, u32 *handle)
{
    return dsp::openPacker(type, handle);
}

i32 Venc_drvPackCreate(u32 dev, u32 sub, const VENC_PACK_FLAGS *flags, VENC_PACKERS *packers)
{
    if (!dsp::areGiven({flags, packers}))
        return -1;
    LOG_WARN("Create video Pack ch:%d!!!", dev);
    *packers = {};
    packers->devChan = dev;
    // Must precede createPackers, as giveBack tells opened packers from missing ones by this
    // value.
    packers->psHandle = packers->rtpHandle = packers->mp4Handle = VENC_NO_PACKER;
    if (createPackers(dev, sub, *flags, *packers) != 0) {
        giveBack(*packers);
        return -1;
    }
    return 0;
}

// Program stream, MP4 and RTP follow one another on one descriptor. A failure in program stream or
// RTP ends the frame with -1, so RTP gets nothing after a failed program stream, and neither case
// is counted in the frame rate. MP4 reports nothing back and can't stop the others.
i32 Venc_drvFramePack(VENC_CHN *chn)
{
    if (!dsp::areGiven({chn}))
        return -1;
    MUX_IN_DATA_BUFF in = {};
    if (describeFrame(*chn, in) != 0) {
        LOG_ERROR("Venc_SetMuxInInfo err !!!");
        return -1;
    }
    auto pools = dsp::findStreamPools(chn->DevChan, chn->SubChan);
    if (!pools) {
        LOG_ERROR("!!!pstIrisInitPara is null ");
        return -1;
    }
    u32 liveLength = pools->net->TotalLen;
    const VENC_PACKERS &packers = chn->packers;
    // A record pool without a length means that the stream isn't recorded, which is skipped in
    // silence; RTP without a pool is logged below, yet the frame still counts.
    if (packers.psFlag && pools->rec->TotalLen && packPs(*chn, in) != 0)
        return -1;
    if (packers.mp4Flag)
        dsp::packMp4(*chn, in);
    if (packers.rtpFlag && liveLength == 0)
        LOG_ERROR("DevChan %d SubChan %d RtpBufTotalLen is %d!", chn->DevChan, chn->SubChan,
                  liveLength);
    else if (packers.rtpFlag && packRtp(*chn, in) != 0)
        return -1;
    return countFrame(chn->fpsStat);
}

i32 Venc_drvTransRtpPack(MUX_IN_DATA_BUFF *in, const VENC_PACKERS *source)
{
    if (!in || !source) {
        LOG_ERROR("null input !!!");
        return -1;
    }
    // The caller's descriptor is pointed at the source's buffer and RTP packer, and an output
    // length left from earlier packing is cleared. The source must therefore not be packing a
    // frame of its own meanwhile.
    in->pOutBuf = source->outBuf;
    in->uiOutBufSize = source->outBufSize;
    in->uiChan = source->rtpHandle;
    in->uiOutLen = 0;
    if (i32 result = dsp::packFrame(*in)) {
        LOG_ERROR("MuxControl idx %d err %x", MUX_Process, result);
        return -1;
    }
    LOG_INFO("======video chan:%d write to ipcPool!", source->devChan);
    NET_POOL_WRITE write = {in->pOutBuf, in->uiOutLen, 1};
    return SystemPrm_writeToIpcPool(source->devChan, 0, &write);
}
