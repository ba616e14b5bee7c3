// The table of packer channels and the commands on it. MUX_GetChan, MUX_Create and MUX_Destory run
// on the host's command thread; afterwards each channel is used by one thread.
#include "pack/mux.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <span>

#include "pack/mux_channel.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "mux");

namespace dsp {
namespace {

constexpr u32 muxChannelCount = 12;
constexpr u32 spareMemory = 1024;
constexpr u32 defaultPacketSize = 1400;
constexpr u32 videoOutputSize = 0x180000;
constexpr u32 audioOutputSize = 1536;
constexpr u32 sourceId = 0x55667788;

MUX_CHAN channels[muxChannelCount];
std::mutex claimLock;

/** The description with which every stream starts; frames change size, codec and rate in it. */
template <typename StreamInfo>
void describeStream(StreamInfo &stream)
{
    stream.uiStreamFlags = PACK_HAS_VIDEO | PACK_HAS_AUDIO | PACK_HAS_PRIVATE;
    stream.uiVideoStreamType = PACK_STREAM_H264;
    stream.uiAudioStreamType = PACK_STREAM_G711U;
    for (u8 i = 0; i < sizeof(stream.aucDeviceId); i++)
        stream.aucDeviceId[i] = i;
    stream.stVideo.uiAttrC = 1;
    stream.stVideo.uiAttrE = 1;
    stream.stVideo.uiFrameTicks = 3600;
    stream.stAudio.uiSampleRate = defaultSampleRate;
    stream.uiVideoNum = 1;
    stream.uiAudioNum = 1;
}

void describeRtp(RTPPACK_STREAM_INFO &stream, u32 packetSize)
{
    describeStream(stream);
    stream.uiMaxPacket = packetSize ? packetSize : defaultPacketSize;
    std::fill(std::begin(stream.uiVideoSsrc), std::end(stream.uiVideoSsrc), sourceId);
    std::fill(std::begin(stream.uiAudioSsrc), std::end(stream.uiAudioSsrc), sourceId);
    stream.uiInfoSsrc = sourceId;
    stream.uiVideoPt = 96;
    stream.bInfo = 1;
    stream.bPadding = 1;
    stream.stVideo.uiYear = 2008;
    stream.stAudio.uiAudioValue = 4000;
}

void describePs(PSMUX_STREAM_INFO &stream)
{
    describeStream(stream);
    stream.uiMuxRate = 800000;
    stream.uiMaxPes = 6000;
    stream.uiPrivStreamType = PACK_STREAM_PRIVATE;
    stream.uiDescFlags =
        PS_DESC_BASIC | PS_DESC_DEVICE | PS_DESC_VIDEO | PS_DESC_CLIP | PS_DESC_TIMING;
    stream.bPackPerFrame = 1;
    stream.bPrivBytes = 1;
    stream.stVideo.uiVideoId = 123;
    stream.stVideo.uiYear = 2007;
    stream.stVideo.uiMonth = 4;
    stream.stVideo.uiDay = 13;
    stream.stVideo.uiAttrF = 1;
    stream.stAudio.uiAudioId = 144;
    stream.stAudio.uiAudioAttr = 1;
    stream.stAudio.uiAudioValue = 1000;
}

void describeMp4(MP4MUX_PARAM &param)
{
    param.mode = MP4MUX_MODE_PREINDEX;
    param.stream.trackFlags = PACK_HAS_VIDEO | PACK_HAS_AUDIO | PACK_HAS_PRIVATE;
    param.stream.videoCodec = PACK_STREAM_H264;
    param.stream.audioCodec = PACK_STREAM_G711U;
    param.stream.privateCodec = PACK_STREAM_PRIVATE;
    param.stream.textCodec = 205;
    param.stream.sampleRate = defaultSampleRate;
}

/** What differs between the packers; the index is the MUX_TYPE. */
struct PackerKind {
    const char *name;
    const char *createName; // in log lines
    const char *memoryName;
    u32 success;
    u32 (*memorySize)(MUX_CHAN &chan);
    u32 (*create)(MUX_CHAN &chan);
    i32 (*pack)(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in);
};

constexpr PackerKind packerKinds[] = {
    {"MUX_RTP", "RTPPACK_Create", "RTPPACK_Create", PACK_OK,
     [](MUX_CHAN &chan) {
         RTPPACK_GetMemSize(&chan.rtp);
         return chan.rtp.mem_size;
     },
     [](MUX_CHAN &chan) {
         chan.rtp.mem = chan.memory;
         return RTPPACK_Create(&chan.rtp, &chan.handle);
     },
     packRtp},
    {"MUX_PS", "PSMUX_Create", "PSMUX_Create", PACK_OK,
     [](MUX_CHAN &chan) {
         PSMUX_GetMemSize(&chan.ps);
         return chan.ps.mem_size;
     },
     [](MUX_CHAN &chan) {
         chan.ps.mem = chan.memory;
         return PSMUX_Create(&chan.ps, &chan.handle);
     },
     packPs},
    {"MUX_MP4", "Mp4PACK_Create", "MP4MUX_Create", MP4MUX_OK,
     [](MUX_CHAN &chan) {
         MP4MUX_GetMemSize(&chan.mp4);
         return chan.mp4.mem_size;
     },
     [](MUX_CHAN &chan) {
         chan.mp4.mem = chan.memory;
         return MP4MUX_Create(&chan.mp4, &chan.handle);
     },
     packMp4},
};

void releaseChannel(MUX_CHAN &chan)
{
    if (chan.memory)
        SAL_allocMemFree(chan.memory);
    std::lock_guard guard(claimLock);
    chan = {};
}

i32 getChannel(const u32 *type, MUX_PRM *prm)
{
    if (!type || !prm) {
        LOG_ERROR("MUX_GetChan inBuf %p outBuf %p", type, prm);
        return MUX_ERR_NULL_PTR;
    }
    if (*type >= std::size(packerKinds)) {
        LOG_ERROR("pMuxType err: %d", *type);
        return MUX_ERR_TYPE;
    }
    std::lock_guard guard(claimLock);
    MUX_CHAN *chan = std::find_if_not(std::begin(channels), std::end(channels),
                                      [](const MUX_CHAN &each) { return each.isUsed; });
    if (chan == std::end(channels)) {
        LOG_ERROR("no free mux chan");
        return -1;
    }
    chan->isUsed = true;
    chan->type = *type;
    prm->chan = static_cast<u32>(chan - channels);
    prm->pBuf = nullptr;
    prm->bufLen = packerKinds[*type].memorySize(*chan) + spareMemory;
    LOG_WARN("=====mux=====%s, pMuxPrm->bufLen=%d=========", packerKinds[*type].name, prm->bufLen);
    return 0;
}

i32 createChannel(MUX_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("MUX_Create inBuf %p ", prm);
        return MUX_ERR_NULL_PTR;
    }
    if (prm->chan >= muxChannelCount) {
        LOG_ERROR("MUX  chan %d", prm->chan);
        return MUX_ERR_CHAN;
    }
    if (prm->bufLen == 0) {
        LOG_ERROR("MUX buf len %d", prm->bufLen);
        return MUX_ERR_BUF_LEN;
    }
    if (!prm->pBuf)
        prm->pBuf = static_cast<u8 *>(SAL_memAlloc(prm->bufLen, "VencChnInit"));
    if (!prm->pBuf) {
        LOG_ERROR("chan %d MuxPrm buffer malloc err!", prm->chan);
        return -1;
    }
    MUX_CHAN &chan = channels[prm->chan];
    chan.memory = prm->pBuf;
    chan.allMem = prm->bufLen;
    chan.usedMem = packerKinds[chan.type].memorySize(chan);
    if (chan.usedMem > prm->bufLen) {
        LOG_ERROR("%s buffer_size(%d) is over left mem ", packerKinds[chan.type].memoryName,
                  chan.usedMem);
        releaseChannel(chan);
        prm->pBuf = nullptr;
        return MUX_ERR_NO_MEM;
    }
    describeRtp(chan.rtp.stStream, prm->mtu);
    describePs(chan.ps.stStream);
    describeMp4(chan.mp4);
    chan.insertsDelimiter = prm->bInsertAud;
    if (u32 status = createPacker(chan); status != packerKinds[chan.type].success) {
        i32 error = MUX_GetErrCode(chan.type, status);
        releaseChannel(chan);
        prm->pBuf = nullptr;
        return error;
    }
    chan.isCreated = true;
    return 0;
}

i32 getStreamSize(const u32 *kind, u32 *size)
{
    if (!kind || !size) {
        LOG_ERROR("MUX_StreamSize inBuf %p outBuf %p", kind, size);
        return MUX_ERR_NULL_PTR;
    }
    if (*kind > MUX_KIND_AUDIO) {
        LOG_ERROR("stream type err!");
        return MUX_ERR_TYPE;
    }
    *size = *kind == MUX_KIND_VIDEO ? videoOutputSize : audioOutputSize;
    return 0;
}

void printInfo(const MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    auto print = [](const char *format, auto... values) {
        SAL_logPrint(LOG_LEVEL_ERROR, LOG_TABLE_COLOUR, format, values...);
    };
    print("------------------------------------------ Mux chan %d info "
          "---------------------------------\n",
          in.uiChan);
    print("| muxType | allMem | usedMem | timestap | frameType | packVideoNum | packAudioNum | "
          "packLen |\n");
    print("|%9d|%8d|%9d|%10d|%11d|%14d|%14d|%9d|\n\n", chan.type, chan.allMem, chan.usedMem,
          in.uiTimeStamp, in.uiFrameType, in.uiVideoCnt, in.uiAudioCnt, in.uiOutLen);
}

i32 processFrame(MUX_IN_DATA_BUFF *in)
{
    if (!in) {
        LOG_ERROR("MUX_Process inBuf %p ", in);
        return MUX_ERR_NULL_PTR;
    }
    if (in->uiChan >= muxChannelCount) {
        LOG_ERROR("MUX  chan %d", in->uiChan);
        return MUX_ERR_CHAN;
    }
    MUX_CHAN &chan = channels[in->uiChan];
    if (!chan.isCreated) {
        LOG_ERROR("MUX_Process chan %d is not created", in->uiChan);
        return MUX_ERR_CHAN;
    }
    if (chan.lastVideoPts == 0 && chan.lastAudioPts == 0)
        chan.lastVideoPts = chan.lastAudioPts = in->u64Pts;
    if (in->bVideo && in->uiFps == 0)
        LOG_WARN("WARN : pstInDataBuff->uiFps %d !!!", in->uiFps);

    i32 result = packerKinds[chan.type].pack(chan, *in);
    if (result == 0 && in->bPrintInfo)
        printInfo(chan, *in);
    return result;
}

/** Ends an MP4 file: its index goes into the caller's buffer, and the next file begins. */
i32 getIndex(MUX_OUT_INFO *info)
{
    if (!info) {
        LOG_ERROR("MUX_OutInfo inBuf %p ", info);
        return MUX_ERR_NULL_PTR;
    }
    if (info->chan >= muxChannelCount) {
        LOG_ERROR("MUX  chan %d", info->chan);
        return MUX_ERR_CHAN;
    }
    MUX_CHAN &chan = channels[info->chan];
    if (chan.type != MUX_MP4) {
        LOG_ERROR("%s out nothing \r", chan.type == MUX_RTP ? "rtp" : "ps");
        return MUX_ERR_TYPE;
    }
    MP4MUX_INDEX_PARAM index = {};
    index.buf = info->pBuf;
    index.size = info->bufSize;
    u32 status = MP4MUX_BuildIndex(chan.handle, &index);
    info->outLen = index.len;
    if (status == MP4MUX_ERR_SPACE)
        return MUX_ERR_NO_MEM;
    if (status != MP4MUX_OK)
        LOG_ERROR("MP4MUX_BuildIndex failed, ret=%x", status);

    if (u32 destroyed = MP4MUX_Detroy(chan.handle); destroyed != MP4MUX_OK)
        LOG_ERROR("MP4MUX_Detroy failed, ret=%x", destroyed);
    createPacker(chan);
    chan.isMp4Started = false;
    chan.videoCount = 0;
    chan.audioCount = 0;
    chan.mp4Clock = 0;
    if (info->outLen == 0) {
        LOG_ERROR("Mp4 build index len err\r");
        return -1;
    }
    return 0;
}

i32 destroyChannel(const MUX_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("MUX_Destory inBuf %p ", prm);
        return MUX_ERR_NULL_PTR;
    }
    if (prm->chan >= muxChannelCount) {
        LOG_ERROR("MUX  chan %d", prm->chan);
        return MUX_ERR_CHAN;
    }
    releaseChannel(channels[prm->chan]);
    return 0;
}

} // namespace

/** Starts the channel's packer in its memory, also again after a change of its stream. */
u32 createPacker(MUX_CHAN &chan)
{
    const PackerKind &kind = packerKinds[chan.type];
    u32 status = kind.create(chan);
    if (status != kind.success)
        LOG_ERROR("%s failed!nRet %x", kind.createName, status);
    return status;
}

void MuxUnits::add(const u8 *data, u32 length, u8 nalHeader)
{
    if (count < items.size())
        items[count++] = {data, length, nalHeader};
}

void addVideoUnits(MuxUnits &units, const MUX_IN_DATA_BUFF &in)
{
    if (in.uiNaluNum == 0)
        return;
    bool isH265 = in.uiVideoType == VIDEO_ENC_TYPE_H265;
    u32 parameterSets = 0;
    auto addSet = [&](const u8 *data, u32 length, u8 nalHeader) {
        if (data) {
            units.add(data, length, nalHeader);
            parameterSets++;
        }
    };
    if (in.bKeyFrame && in.uiNaluNum > 1) {
        addSet(in.pVpsAddr, in.uiVpsLen, 0x40);
        addSet(in.pSpsAddr, in.uiSpsLen, isH265 ? 0x42 : 0x67);
        addSet(in.pPpsAddr, in.uiPpsLen, isH265 ? 0x44 : 0x68);
    }
    u8 sliceHeader = isH265 ? (in.bKeyFrame ? 0x26 : 0x02) : (in.bKeyFrame ? 0x65 : 0x41);
    u32 slices = in.uiNaluNum > parameterSets ? in.uiNaluNum - parameterSets : 1;
    for (u32 i = 0; i < std::min(slices, MUX_NALU_MAX); i++)
        units.add(in.pNaluAddr[i], in.uiNaluLen[i], sliceHeader);
}

const AudioCodecNumbers &audioCodecNumbers(u32 codec)
{
    static constexpr AudioCodecNumbers rows[] = {
        {AUDIO_ENC_TYPE_G711U, 0, PACK_STREAM_G711U, PACK_STREAM_G711U}, // and all others
        {AUDIO_ENC_TYPE_G711A, 8, PACK_STREAM_G711A, PACK_STREAM_G711A},
        {AUDIO_ENC_TYPE_G722, 98, PACK_STREAM_G722, PACK_STREAM_G711U},
        {AUDIO_ENC_TYPE_G726, 102, PACK_STREAM_G726, PACK_STREAM_G711U},
        {AUDIO_ENC_TYPE_AAC, 104, PACK_STREAM_AAC, PACK_STREAM_AAC},
    };
    const AudioCodecNumbers *row =
        std::find_if(std::begin(rows), std::end(rows),
                     [&](const AudioCodecNumbers &each) { return each.codec == codec; });
    return row == std::end(rows) ? rows[0] : *row;
}

u32 videoStreamType(u32 codec, u32 current)
{
    switch (codec) {
    case VIDEO_ENC_TYPE_H264:
        return PACK_STREAM_H264;
    case VIDEO_ENC_TYPE_MJPEG:
        return PACK_STREAM_MJPEG;
    case VIDEO_ENC_TYPE_H265:
        return PACK_STREAM_H265;
    default:
        LOG_ERROR("Unknow Video Type %d !!!", codec);
        return current;
    }
}

PACK_TIME packTime()
{
    DATE_TIME now;
    MUX_GetSysTime(&now);
    return {now.year, now.month, now.day, now.hour, now.minute, now.second, 0};
}

} // namespace dsp

i32 MuxControl(u32 cmd, void *inBuf, void *outBuf)
{
    switch (cmd) {
    case MUX_GetChan:
        return dsp::getChannel(static_cast<u32 *>(inBuf), static_cast<MUX_PRM *>(outBuf));
    case MUX_Create:
        return dsp::createChannel(static_cast<MUX_PRM *>(inBuf));
    case MUX_StreamSize:
        return dsp::getStreamSize(static_cast<u32 *>(inBuf), static_cast<u32 *>(outBuf));
    case MUX_Process:
        return dsp::processFrame(static_cast<MUX_IN_DATA_BUFF *>(inBuf));
    case MUX_OutInfo:
        return dsp::getIndex(static_cast<MUX_OUT_INFO *>(inBuf));
    case MUX_Destory:
        return dsp::destroyChannel(static_cast<MUX_PRM *>(inBuf));
    default:
        return -1;
    }
}

i32 MUX_GetSysTime(DATE_TIME *time)
{
    SAL_getDateTime(time);
    return 0;
}

i32 MUX_GetErrCode(u32 type, u32 status)
{
    struct Row {
        u32 status;
        i32 error;
    };
    static constexpr Row packRows[] = {
        {PACK_OK, 0},
        {PACK_ERR_NULL, MUX_ERR_NULL_PTR},
        {PACK_ERR_SPACE, MUX_ERR_NO_MEM},
        {PACK_ERR_STREAM, MUX_ERR_STREAM},
        {PACK_ERR_UNSUPPORTED, MUX_ERR_NEED_DATA}, // the program-stream muxer's alone
    };
    static constexpr Row mp4Rows[] = {
        {MP4MUX_OK, 0},
        {MP4MUX_ERR_ARGUMENT, MUX_ERR_BUF_LEN},
        {MP4MUX_ERR_UNSUPPORTED, MUX_ERR_STREAM},
        {MP4MUX_ERR_SPACE, MUX_ERR_NO_MEM},
        {MP4MUX_ERR_STREAM, MUX_ERR_MP4_DATA},
        {MP4MUX_ERR_RESERVE_FULL, MUX_ERR_NO_MEM},
        {MP4MUX_ERR_RESERVE, MUX_ERR_NO_MEM},
    };
    if (type > MUX_MP4)
        return MUX_ERR_TYPE;
    std::span<const Row> rows = type == MUX_MP4 ? std::span<const Row>(mp4Rows) : packRows;
    if (type == MUX_RTP)
        rows = rows.first(rows.size() - 1);
    for (const Row &row : rows)
        if (row.status == status)
            return row.error;
    return -1;
}
