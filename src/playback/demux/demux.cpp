// The dispatcher: channels, their memory and libraries, and the hand-out of frames.
#include "playback/demux/demux.h"

#include <algorithm>
#include <cstring>

#include "pack/packer.h"
#include "platform/align.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "playback/demux/channel.h"

// Log texts call some steps by names that no function has: Dem_CreateInstance and Dem_GetMemSize
// are parts of the creation, Dem_Clear is the reset. Whoever reads a device's log searches for
// them.
LOG_SOURCE("DSP", "demux");

namespace {

DEM_CHN channels[MAX_RTPDEM_NUM];

constexpr u32 audioBufferSize = 16 << 10; // films store sound in chunks
constexpr u32 privateBufferSize = 1024;
constexpr u32 blockAlign = 64;

DEM_CHN *find(u32 handle)
{
    return handle < MAX_RTPDEM_NUM ? &channels[handle] : nullptr;
}

// --- Creation ------------------------------------------------------------------------------------

void describeLibraries(DEM_CHN &chn)
{
    RTPDEMUX_PARAM &rtp = chn.rtp.param;
    rtp = {};
    for (const dsp::PayloadType &payload : dsp::payloadTypes)
        if (payload.codec)
            rtp.tracks[rtp.trackCount++] = {payload.codec, payload.number};
    chn.ps.param = {};
    chn.ps.param.format = MPEG2_FORMAT_PS;
    chn.ps.param.capacity = 40;
    chn.mp4.param = {};
    chn.mp4.param.mode = ISODEMUX_INPUT_NET;

    RTPTOPS_PARAM &toPs = chn.rtpToPs.param;
    toPs = {};
    toPs.copiesDescriptors = 1;
    toPs.maxPes = 0xFFD8;
    toPs.streamFlags = PACK_HAS_VIDEO | PACK_HAS_AUDIO | PACK_HAS_PRIVATE;
    toPs.videoPayloadType = dsp::filmPayload;
    toPs.videoStreamType = PACK_STREAM_H264;
    toPs.audioStreamType = PACK_STREAM_G711U;
    toPs.stream.reserved1 = PACK_STREAM_PRIVATE;

    constexpr u32 ssrc = 0x88776655;
    PSTORTP_PARAM &toRtp = chn.psToRtp.param;
    toRtp = {};
    toRtp.videoPayloadType = dsp::filmPayload;
    toRtp.mtu = 1400;
    toRtp.sendsDescriptors = 1;
    toRtp.ssrc[0] = toRtp.ssrc[1] = toRtp.ssrc[2] = ssrc;
    toRtp.hasUnitBuffer = 1;
    toRtp.sendsAudio = 1;
}

/** A library of the channel: how large its memory is, and how it comes to life there. */
struct Library {
    u32 enable;
    u32 good; // what its calls answer then
    const char *name;
    u32 (*getSize)(DEM_CHN &chn);
    u32 (*create)(DEM_CHN &chn);
    void *&mem;
    u32 &memSize;
};

/** Calls `use` for the libraries of the channel until one answers a failure. */
template <typename Use>
i32 forEachLibrary(DEM_CHN &chn, Use use)
{
    const Library libraries[] = {
        {chn.rtp.enable, RTPDEMUX_OK, "RTPDemux",
         [](DEM_CHN &c) { return RTPDemux_GetMemSize(&c.rtp.param); },
         [](DEM_CHN &c) { return RTPDemux_Create(&c.rtp.param, &c.rtp.handle); }, chn.rtp.param.mem,
         chn.rtp.param.mem_size},
        {chn.rtpToPs.enable, RTPTOPS_OK, "RTPTOPS",
         [](DEM_CHN &c) { return RTPTOPS_GetMemSize(&c.rtpToPs.param); },
         [](DEM_CHN &c) { return RTPTOPS_Create(&c.rtpToPs.param, &c.rtpToPs.handle); },
         chn.rtpToPs.param.mem, chn.rtpToPs.param.mem_size},
        {chn.ps.enable, MPEG2DEMUX_OK, "MPEG2Demux",
         [](DEM_CHN &c) { return MPEG2Demux_GetMemSize(&c.ps.param); },
         [](DEM_CHN &c) { return MPEG2Demux_Create(&c.ps.param, &c.ps.handle); }, chn.ps.param.mem,
         chn.ps.param.mem_size},
        {chn.psToRtp.enable, PSTORTP_OK, "PSTORTP",
         [](DEM_CHN &c) { return PSTORTP_GetMemSize(&c.psToRtp.param); },
         [](DEM_CHN &c) {
             const u32 status = PSTORTP_Create(&c.psToRtp.param, &c.psToRtp.handle);
             return status == PSTORTP_OK
                        ? PSTORTP_SetOutBuf(c.frmOutBuf, c.frmOutBufLen, c.psToRtp.handle)
                        : status;
         },
         chn.psToRtp.param.mem, chn.psToRtp.param.mem_size},
        {chn.mp4.enable, ISODEMUX_OK, "ISODemux",
         [](DEM_CHN &c) { return ISODemux_GetMemSize(&c.mp4.param); },
         [](DEM_CHN &c) { return ISODemux_Create(&c.mp4.param, &c.mp4.handle); }, chn.mp4.param.mem,
         chn.mp4.param.mem_size},
    };
    for (const Library &library : libraries)
        if (library.enable && use(library) != 0)
            return DEM_ERR_LIB_PARAM;
    return 0;
}

i32 createLibraries(DEM_CHN &chn)
{
    return forEachLibrary(chn, [&chn](const Library &library) {
        const u32 status = library.create(chn);
        if (status == library.good)
            return 0;
        dsp::writeLog(logSource, LOG_LEVEL_ERROR, "Dem_CreateInstance", __LINE__,
                      "chan %d %s_Create ret %d", chn.chnNum, library.name, status);
        return -1;
    });
}

void resetFrames(DEM_CHN &chn)
{
    chn.outDataLen = chn.audDataLen = chn.prvtDataLen = 0;
    chn.readIdx = chn.writeIdx = chn.unreadLen = 0;
    chn.isfrmOut = chn.hdrReady = chn.keyState = 0;
    chn.isFaultTold = chn.unknownCount = chn.isSpsRefused = chn.isBegun = 0;
    chn.packetCount = 0;
    chn.frame = {};
    chn.frame.dataAddr = chn.frmOutBuf;
}

/** One block for the buffers and libraries of the channel. */
i32 Dem_CreateMem(DEM_CHN &chn)
{
    const bool isReader = chn.rtp.enable || chn.ps.enable || chn.mp4.enable;
    chn.frmOutBufLen = isReader && chn.videoEnable ? 1 << 20 : 0;
    if (chn.rtpToPs.enable || chn.psToRtp.enable)
        chn.frmOutBufLen = std::max(chn.frmOutBufLen, u32{512 << 10});
    chn.audOutBufLen = isReader && chn.audioEnable ? audioBufferSize : 0;
    chn.prvtOutBufLen = isReader ? privateBufferSize : 0;

    chn.allMem = 0;
    auto plan = [&chn](u32 size) { chn.allMem += dsp::alignUp(size, blockAlign); };
    plan(blockAlign); // the heap's blocks begin anywhere
    plan(chn.frmOutBufLen);
    plan(chn.audOutBufLen);
    plan(chn.prvtOutBufLen);
    plan(DEM_JOIN_SIZE);
    const i32 status = forEachLibrary(chn, [&](const Library &library) {
        const u32 result = library.getSize(chn);
        if (result != library.good) {
            dsp::writeLog(logSource, LOG_LEVEL_ERROR, "Dem_CreateMem", __LINE__,
                          "%s_GetMemSize failed, ret =%#x !", library.name, result);
            return -1;
        }
        plan(library.memSize);
        return 0;
    });
    if (status != 0)
        return status;
    LOG_WARN("=====demux=====chnType=%d,chnNum=%d, allMem=%d, enable: "
             "Rtp(%d)|Ps(%d)|Mp4(%d)|RtpToPs(%d)|PsToRtp(%d)=========",
             chn.chnType, chn.chnNum, chn.allMem, chn.rtp.enable, chn.ps.enable, chn.mp4.enable,
             chn.rtpToPs.enable, chn.psToRtp.enable);
    if (chn.chnType > DEM_READER_REPACK) {
        LOG_ERROR("chnType is err, only support 0 or 1!");
        return -1;
    }
    const char *tag = chn.chnType == DEM_READER_DECODE ? "DecChnInit" : "TrspktChnInit";
    chn.buffer = static_cast<u8 *>(SAL_memAlloc(chn.allMem, tag));
    if (!chn.buffer) {
        LOG_ERROR("chan %d pDemChn->buffer malloc err!", chn.chnNum);
        return -1;
    }

    chn.usedMem = static_cast<u32>(-reinterpret_cast<uintptr_t>(chn.buffer) % blockAlign);
    auto carve = [&chn](u32 size) {
        u8 *piece = chn.buffer + chn.usedMem;
        chn.usedMem += dsp::alignUp(size, blockAlign);
        return piece;
    };
    chn.frmOutBuf = carve(chn.frmOutBufLen);
    chn.audOutBuf = carve(chn.audOutBufLen);
    chn.prvtOutBuf = carve(chn.prvtOutBufLen);
    chn.joinBuf = carve(DEM_JOIN_SIZE);
    return forEachLibrary(chn, [&carve](const Library &library) {
        library.mem = carve(library.memSize);
        return 0;
    });
}

void freeBuffer(DEM_CHN &chn)
{
    if (chn.buffer)
        SAL_allocMemFree(chn.buffer);
    chn.buffer = nullptr;
    chn.allMem = chn.usedMem = 0;
}

// --- Frames --------------------------------------------------------------------------------------

struct Path {
    u32 type;
    u32 enable;
    i32 (*read)(DEM_CHN &chn);
    const char *name;
};

i32 readPath(DEM_CHN &chn)
{
    const Path paths[] = {
        {DEM_RTP, chn.rtp.enable, dsp::RtpUnpack, "RtpUnpack"},
        {DEM_PS, chn.ps.enable, dsp::PsUnpack, "PsUnpack"},
        {DEM_MP4, chn.mp4.enable, dsp::Mp4Unpack, "Mp4Unpack"},
        {DEM_PS_TO_RTP, chn.psToRtp.enable, dsp::PsToRtpTransPack, "PsToRtpTransPack"},
        {DEM_RTP_TO_PS, chn.rtpToPs.enable, dsp::RtpToPsTransPack, "RtpToPsTransPack"},
    };
    for (const Path &path : paths) {
        if (path.type != chn.demType || !path.enable || !chn.buffer || !chn.orgBufAddr)
            continue;
        const i32 status = path.read(chn);
        if (status == 0 || status == DEM_ERR_NEED_DATA || status == DEM_ERR_STREAM)
            return status;
        chn.isfrmOut = 0;
        LOG_ERROR("%s failed. ret=%x", path.name, status);
        return status;
    }
    chn.isfrmOut = 0;
    LOG_ERROR("procPrm->demType err! demType = %d, "
              "enbale:Rtp:%d|RtpToPs:%d|Ps:%d|PsToRtp:%d|Mp4:%d",
              chn.demType, chn.rtp.enable, chn.rtpToPs.enable, chn.ps.enable, chn.psToRtp.enable,
              chn.mp4.enable);
    return DEM_ERR_CMD;
}

void printChannel(u32 handle, const DEM_CHN &chn)
{
    LOG_TABLE("---------------------------------------------- Demux chan %d info "
              "---------------------------------------------\n",
              handle);
    LOG_TABLE("| demType | allMem | usedMem | timestap | frameType | streamMode | writeIdx | "
              "readIdx | isfrmOut | outDataLen |\n");
    LOG_TABLE("|%9d|%8d|%9d|%10d|%11d|%12d|%9d|%9d|%10d|%12d|\n\n", chn.demType, chn.allMem,
              chn.usedMem, chn.frame.timestap, chn.frame.frameType, chn.frame.streamMode,
              chn.writeIdx, chn.readIdx, chn.isfrmOut, chn.frame.dataLen);
}

void handData(DEM_BUF &buf, u8 *data, u32 capacity, u32 length)
{
    buf.addr = data;
    buf.bufLen = capacity;
    buf.dataLen = length;
}

i32 handAudio(DEM_CHN &chn, DEM_BUF &buf)
{
    i32 status = 0;
    if (dsp::DemDecryptData(chn, DEM_BUF_AUDIO) != 0) {
        LOG_ERROR("DemDecryptData error!");
        status = -1;
    }
    buf.frameType = DEM_FRAME_AUDIO;
    buf.timeMs = chn.audioTimeMs;
    buf.isTimeGuessed = chn.audioTimeGuessed;
    buf.encrypted = chn.audioEncrypted;
    buf.encType = chn.audioType;
    handData(buf, chn.audOutBuf, chn.audOutBufLen, chn.audDataLen);
    chn.audDataLen = 0;
    return buf.dataLen == 0 ? -1 : status;
}

bool beginsWithStartCode(const u8 *data)
{
    return data[0] == 0 && data[1] == 0 && (data[2] == 1 || (data[2] == 0 && data[3] == 1));
}

i32 handVideo(DEM_CHN &chn, DEM_BUF &buf)
{
    DEM_FRM_INFO &frame = chn.frame;
    const bool isKey = frame.frameType == DEM_FRAME_KEY;
    const u32 setsLength = isKey ? frame.vpsLen + frame.spsLen + frame.ppsLen : 0;
    u32 length = chn.outDataLen;
    chn.outDataLen = 0;
    i32 status = 0;
    if (frame.encrypted && setsLength <= length) {
        frame.dataAddr = chn.frmOutBuf + setsLength;
        frame.dataLen = length - setsLength;
        if (dsp::DemDecryptData(chn, DEM_BUF_VIDEO) != 0) {
            LOG_ERROR("DemDecryptData error!");
            status = -1;
        }
        length = frame.dataLen + setsLength;
    }
    buf.frameType = frame.frameType;
    buf.encType = frame.encType;
    buf.timeMs = frame.timeMs;
    buf.isHidden = frame.isHidden;
    buf.encrypted = frame.encrypted;
    buf.width = frame.width;
    buf.height = frame.height;
    buf.hdrReady = chn.hdrReady;
    handData(buf, chn.frmOutBuf, chn.frmOutBufLen, length);
    buf.bodyLen = length - setsLength;
    buf.bodyAddr = buf.addr + setsLength;
    if (isKey) {
        buf.vpsLen = frame.vpsLen;
        buf.spsLen = frame.spsLen;
        buf.ppsLen = frame.ppsLen;
        buf.vpsAddr = buf.addr;
        buf.spsAddr = buf.vpsAddr + frame.vpsLen;
        buf.ppsAddr = buf.spsAddr + frame.spsLen;
    }
    const u8 *data = chn.frmOutBuf;
    const bool hasUnits = frame.encType == PACK_STREAM_H264 || frame.encType == PACK_STREAM_H265;
    if (hasUnits && !beginsWithStartCode(data)) {
        LOG_WARN("data: %x %x %x %x !!!", data[0], data[1], data[2], data[3]);
        return DEM_ERR_DATA;
    }
    return length == 0 ? -1 : status;
}

i32 handFrame(DEM_CHN &chn, DEM_BUF &buf)
{
    buf.film = chn.film;
    switch (chn.bufType) {
    case DEM_BUF_AUDIO:
        if (chn.audioEnable)
            return handAudio(chn, buf);
        break;
    case DEM_BUF_VIDEO:
        if (chn.videoEnable)
            return handVideo(chn, buf);
        break;
    case DEM_BUF_PRIVATE:
        buf.frameType = DEM_FRAME_PRIVATE;
        buf.encType = chn.privateType;
        handData(buf, chn.prvtOutBuf, chn.prvtOutBufLen, chn.prvtDataLen);
        chn.prvtDataLen = 0;
        return buf.dataLen == 0 ? -1 : 0;
    case DEM_BUF_REPACKED:
        buf.encType = 0;
        handData(buf, chn.frmOutBuf, chn.frmOutBufLen, chn.outDataLen);
        chn.outDataLen = 0;
        return buf.dataLen == 0 ? -1 : 0;
    }
    // The two bytes are a wide exclamation mark in GBK.
    LOG_ERROR("demBuf->bufType err\xA3\xA1 bufType = %d ", buf.bufType);
    return -1;
}

void release(DEM_CHN &chn)
{
    freeBuffer(chn);
    resetFrames(chn);
    chn.orgBufAddr = nullptr;
    chn.orgBufLen = 0;
    chn.inUse = 0;
}

} // namespace

i32 Dem_GetChan(const DEM_CHN_PRM *prm, u32 *handle)
{
    if (!prm || !handle) {
        LOG_ERROR("Dem_GetChan NULL point inBuf %p outBuf %p", static_cast<const void *>(prm),
                  static_cast<void *>(handle));
        return DEM_ERR_NULL_PTR;
    }
    if (prm->demuxAbility == 0) {
        LOG_ERROR("vdec chan demuxAbility set fault %d", prm->demuxAbility);
        return -1;
    }
    for (u32 i = 0; i < MAX_RTPDEM_NUM; i++) {
        DEM_CHN &chn = channels[i];
        std::lock_guard guard(chn.lock);
        if (chn.inUse)
            continue;
        chn.inUse = 1;
        chn.chnNum = prm->chnNum;
        chn.chnType = prm->chnType;
        chn.demuxAbility = prm->demuxAbility;
        chn.audioEnable = (prm->outputs & DEM_OUT_AUDIO) != 0;
        chn.videoEnable = (prm->outputs & DEM_OUT_VIDEO) != 0;
        chn.rtp.enable = prm->demuxAbility & DEM_RTP;
        chn.ps.enable = prm->demuxAbility & DEM_PS;
        chn.mp4.enable = prm->demuxAbility & DEM_MP4;
        chn.psToRtp.enable = prm->demuxAbility & DEM_PS_TO_RTP;
        chn.rtpToPs.enable = prm->demuxAbility & DEM_RTP_TO_PS;
        *handle = i;
        return 0;
    }
    return -1;
}

i32 Dem_SetOrgBuf(const DEM_BUF_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("NULL point Dem_SetOrgBuf inBuf %p", static_cast<const void *>(prm));
        return DEM_ERR_NULL_PTR;
    }
    DEM_CHN *chn = find(prm->handle);
    if (!chn) {
        LOG_ERROR("Dem_SetOrgBuf demux err %d ", prm->handle);
        return DEM_ERR_CHAN;
    }
    std::lock_guard guard(chn->lock);
    chn->orgBufAddr = prm->addr;
    chn->orgBufLen = prm->length;
    if (chn->readIdx >= prm->length)
        chn->readIdx = 0;
    return 0;
}

i32 Dem_Create(DEM_BUF_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pDemPrm %p not exsit!", static_cast<void *>(prm));
        return DEM_ERR_NULL_PTR;
    }
    prm->addr = nullptr;
    prm->length = 0;
    DEM_CHN *chn = find(prm->handle);
    if (!chn) {
        LOG_ERROR("demHdl %d not exsit!", prm->handle);
        return DEM_ERR_CHAN;
    }
    std::lock_guard guard(chn->lock);
    describeLibraries(*chn);
    if (const i32 status = Dem_CreateMem(*chn)) {
        freeBuffer(*chn);
        LOG_ERROR("Dem_GetMemSize is err!");
        return status;
    }
    if (const i32 status = createLibraries(*chn)) {
        freeBuffer(*chn);
        LOG_ERROR("Dem_CreateInstance is err!");
        return status;
    }
    resetFrames(*chn);
    prm->addr = chn->buffer;
    prm->length = chn->allMem;
    return 0;
}

i32 Dem_Process(const DEM_PROC_PRM *prm, DEM_PROC_OUT *out)
{
    if (!prm || !out) {
        LOG_ERROR("Dem_Process NULL point inBuf %p outBuf %p", static_cast<const void *>(prm),
                  static_cast<void *>(out));
        return DEM_ERR_NULL_PTR;
    }
    DEM_CHN *chn = find(prm->handle);
    if (!chn) {
        LOG_ERROR("Dem_GetChan muxHdl %d ", prm->handle);
        return DEM_ERR_CHAN;
    }
    std::lock_guard guard(chn->lock);
    chn->demType = prm->demType;
    chn->writeIdx = prm->writeIdx;
    chn->unreadLen = 0;
    if (prm->writeIdx < chn->orgBufLen) // it is the host's word
        chn->unreadLen =
            prm->writeIdx - chn->readIdx + (prm->writeIdx < chn->readIdx ? chn->orgBufLen : 0);
    const i32 status = readPath(*chn);
    if (prm->isPrinted)
        printChannel(prm->handle, *chn);
    *out = {chn->readIdx, chn->isfrmOut, chn->bufType};
    return status;
}

i32 Dem_OutData(const u32 *handle, DEM_BUF *buf)
{
    if (!handle || !buf) {
        LOG_ERROR("NULL point Dem_OutData inBuf %p outBuf %p", static_cast<const void *>(handle),
                  static_cast<void *>(buf));
        return DEM_ERR_NULL_PTR;
    }
    DEM_CHN *chn = find(*handle);
    if (!chn) {
        LOG_ERROR("Dem_OutData demux err %d ", *handle);
        return DEM_ERR_CHAN;
    }
    std::lock_guard guard(chn->lock);
    if (!chn->isfrmOut) {
        chn->outDataLen = 0;
        LOG_ERROR("pDemChn->isfrmOut = %d ", chn->isfrmOut);
        return -1;
    }
    chn->isfrmOut = 0;
    const i32 status = handFrame(*chn, *buf);
    buf->bufType = chn->bufType;
    return status;
}

/** The end of an old stream: nothing of it joins the next one. */
i32 Dem_Reset(const u32 *handle)
{
    if (!handle) {
        LOG_ERROR("NULL point Dem_Clear inBuf %p ", static_cast<const void *>(handle));
        return DEM_ERR_NULL_PTR;
    }
    DEM_CHN *chn = find(*handle);
    if (!chn) {
        LOG_ERROR("Dem_SetOrgBuf demux err %d ", *handle);
        return DEM_ERR_CHAN;
    }
    std::lock_guard guard(chn->lock);
    resetFrames(*chn);
    return chn->buffer ? createLibraries(*chn) : 0;
}

i32 Dem_Destory(const u32 *handle)
{
    if (!handle) {
        LOG_ERROR("NULL point Dem_Clear inBuf %p ", static_cast<const void *>(handle));
        return DEM_ERR_NULL_PTR;
    }
    DEM_CHN *chn = find(*handle);
    if (!chn) {
        LOG_ERROR("Dem_SetOrgBuf demux err %d ", *handle);
        return DEM_ERR_CHAN;
    }
    std::lock_guard guard(chn->lock);
    release(*chn);
    return 0;
}

i32 dsp::Dem_GetErrCode(u32 demType, u32 status)
{
    struct Row {
        u32 status;
        i32 result;
    };
    struct Table {
        u32 demType;
        const char *failure;
        Row rows[4];
    };
    constexpr Table tables[] = {
        {DEM_RTP,
         "RTPDemux_Process fialed,ret =0x%x ",
         {{RTPDEMUX_ERR_CODEC, DEM_ERR_STREAM},
          {RTPDEMUX_ERR_NULL, DEM_ERR_LIB_NULL},
          {RTPDEMUX_ERR_PARAM, DEM_ERR_LIB_PARAM}}},
        {DEM_PS,
         "MPEG2Demux_Process fialed,ret =0x%x ",
         {{MPEG2DEMUX_ERR_NULL, DEM_ERR_LIB_NULL}, {MPEG2DEMUX_ERR_PARAM, DEM_ERR_LIB_PARAM}}},
        {DEM_MP4,
         "ISODemux_Process failed, ret=%x",
         {{ISODEMUX_NEED_DATA, DEM_ERR_NEED_DATA},
          {ISODEMUX_ERR_PARAM, DEM_ERR_LIB_PARAM},
          {ISODEMUX_ERR_FORMAT, DEM_ERR_DATA}}},
        {DEM_PS_TO_RTP,
         "PSTORTP_Process is err!, ret = 0x%x ",
         {{PSTORTP_LOST_SYNC, DEM_ERR_NEED_DATA},
          {PSTORTP_ERR_NULL, DEM_ERR_NULL_PTR},
          {PSTORTP_ERR_SPACE, DEM_ERR_LIB_PARAM}}},
        {DEM_RTP_TO_PS,
         "RTPTOPS_Process is err!, ret = 0x%x ",
         {{RTPTOPS_ERR_NULL, DEM_ERR_NULL_PTR}, {RTPTOPS_ERR_SIZE, DEM_ERR_LIB_PARAM}}},
    };
    const auto *table = std::ranges::find(tables, demType, &Table::demType);
    if (table == std::end(tables))
        return DEM_ERR_CMD;
    const auto *row = std::ranges::find(table->rows, status, &Row::status);
    const i32 result = row == std::end(table->rows) || row->result == 0 ? -1 : row->result;
    if (result == DEM_ERR_STREAM)
        LOG_INFO("RTPDemux_Process unkow streamType,ret =0x%x ", status);
    else if (result != DEM_ERR_NEED_DATA) // which comes all the time
        LOG_ERROR(table->failure, status);
    return result;
}

void dsp::Dem_setReadIdx(u32 handle, u32 readIdx)
{
    DEM_CHN *chn = find(handle);
    if (!chn)
        return;
    std::lock_guard guard(chn->lock);
    chn->readIdx = readIdx < chn->orgBufLen ? readIdx : 0;
}

i32 DemuxControl(u32 cmd, void *inBuf, void *outBuf)
{
    const u32 *handle = static_cast<u32 *>(inBuf);
    switch (cmd) {
    case DEM_GetChan:
        return Dem_GetChan(static_cast<DEM_CHN_PRM *>(inBuf), static_cast<u32 *>(outBuf));
    case DEM_SetOrgBuf:
        return Dem_SetOrgBuf(static_cast<DEM_BUF_PRM *>(inBuf));
    case DEM_Create:
        return Dem_Create(static_cast<DEM_BUF_PRM *>(inBuf));
    case DEM_Process:
        return Dem_Process(static_cast<DEM_PROC_PRM *>(inBuf), static_cast<DEM_PROC_OUT *>(outBuf));
    case DEM_OutData:
        return Dem_OutData(handle, static_cast<DEM_BUF *>(outBuf));
    case DEM_Reset:
        return Dem_Reset(handle);
    case DEM_Destory:
        return Dem_Destory(handle);
    }
    return DEM_ERR_CMD;
}
