// The table of packer channels and the commands on it. Channels are claimed and given back on the
// threads of host commands, several at a time; in between, each is used by one thread.
#include "pack/mux.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <span>

#include "pack/mux_channel.h"
#include "pack/payload_types.h"
#include "pack/video_codec.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "mux");

namespace dsp {
namespace {

constexpr u32 muxChannelCount = 40; // all streams, sounds, recordings and encryptions at once
constexpr u32 spareMemory = 1024;
constexpr u32 defaultPacketSize = 1400;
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
    stream.stVideo.uiFrameTicks = defaultFrameTicks;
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
    stream.uiVideoPt = filmPayload;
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

template <auto record, auto getMemSize>
u32 memorySize(MUX_CHAN &chan)
{
    getMemSize(&(chan.*record));
    return (chan.*record).mem_size;
}

template <auto record, auto create>
u32 createIn(MUX_CHAN &chan)
{
    (chan.*record).mem = chan.memory;
    chan.handle = nullptr;
    return create(&(chan.*record), &chan.handle);
}

/** What differs between the packers; the index is the MUX_TYPE. */
struct PackerKind {
    const char *name; // names in log lines
    const char *createName;
    const char *memoryName;
    const char *emptyText;
    u32 success;
    u32 (*memorySize)(MUX_CHAN &chan);
    u32 (*create)(MUX_CHAN &chan);
    i32 (*pack)(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in);
};

constexpr PackerKind packerKinds[] = {
    {"MUX_RTP", "RTPPACK_Create", "RTPPACK_Create", "rtp pack need more data", PACK_OK,
     memorySize<&MUX_CHAN::rtp, RTPPACK_GetMemSize>, createIn<&MUX_CHAN::rtp, RTPPACK_Create>,
     MUX_Rtp_Pack},
    {"MUX_PS", "PSMUX_Create", "PSMUX_Create", "ps pack need more data ", PACK_OK,
     memorySize<&MUX_CHAN::ps, PSMUX_GetMemSize>, createIn<&MUX_CHAN::ps, PSMUX_Create>,
     MUX_Ps_Pack},
    {"MUX_MP4", "Mp4PACK_Create", "MP4MUX_Create", "mp4 pack need more data nalLen ", MP4MUX_OK,
     memorySize<&MUX_CHAN::mp4, MP4MUX_GetMemSize>, createIn<&MUX_CHAN::mp4, MP4MUX_Create>,
     MUX_Mp4_Pack},
};

MUX_CHAN *findChannel(u32 chan)
{
    if (chan < muxChannelCount)
        return &channels[chan];
    LOG_ERROR("MUX  chan %d", chan);
    return nullptr;
}

void releaseChannel(MUX_CHAN &chan)
{
    if (chan.type == MUX_MP4 && chan.handle)
        MP4MUX_Detroy(chan.handle); // its tables are not in the channel's memory
    if (chan.memory)
        SAL_allocMemFree(chan.memory);
    std::lock_guard guard(claimLock);
    chan = {};
}

i32 getChannel(u32 type, MUX_PRM &prm)
{
    if (type >= std::size(packerKinds)) {
        LOG_ERROR("pMuxType err: %d", type);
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
    chan->type = type;
    prm.chan = static_cast<u32>(chan - channels);
    prm.pBuf = nullptr;
    prm.bufLen = packerKinds[type].memorySize(*chan) + spareMemory;
    LOG_WARN("=====mux=====%s, pMuxPrm->bufLen=%d=========", packerKinds[type].name, prm.bufLen);
    return 0;
}

/** Starts the channel's packer in its memory. */
u32 createPacker(MUX_CHAN &chan)
{
    const PackerKind &kind = packerKinds[chan.type];
    const u32 status = kind.create(chan);
    if (status != kind.success)
        LOG_ERROR("%s failed!nRet %x", kind.createName, status);
    return status;
}

i32 createChannel(MUX_PRM &prm)
{
    MUX_CHAN *found = findChannel(prm.chan);
    if (!found)
        return MUX_ERR_CHAN;
    MUX_CHAN &chan = *found;
    if (prm.bufLen == 0) {
        LOG_ERROR("MUX buf len %d", prm.bufLen);
        return MUX_ERR_BUF_LEN;
    }
    if (!prm.pBuf)
        prm.pBuf = static_cast<u8 *>(SAL_memAlloc(prm.bufLen, "VencChnInit"));
    if (!prm.pBuf) {
        LOG_ERROR("chan %d MuxPrm buffer malloc err!", prm.chan);
        releaseChannel(chan);
        return -1;
    }
    const PackerKind &kind = packerKinds[chan.type];
    chan.memory = prm.pBuf;
    chan.allMem = prm.bufLen;
    chan.usedMem = kind.memorySize(chan);
    i32 result = 0;
    if (chan.usedMem > chan.allMem) {
        LOG_ERROR("%s buffer_size(%d) is over left mem ", kind.memoryName, chan.usedMem);
        result = MUX_ERR_NO_MEM;
    } else {
        describeRtp(chan.rtp.stStream, prm.mtu);
        describePs(chan.ps.stStream);
        describeMp4(chan.mp4);
        chan.insertsDelimiter = prm.bInsertAud;
        result = MUX_GetErrCode(chan.type, createPacker(chan));
    }
    chan.isCreated = result == 0;
    if (!chan.isCreated) {
        releaseChannel(chan);
        prm.pBuf = nullptr;
    }
    return result;
}

i32 getStreamSize(u32 kind, u32 &size)
{
    if (kind > MUX_KIND_AUDIO) {
        LOG_ERROR("stream type err!");
        return MUX_ERR_TYPE;
    }
    size = kind == MUX_KIND_VIDEO ? packedPictureSize : packedSoundSize;
    return 0;
}

void printInfo(const MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    LOG_TABLE("------------------------------------------ Mux chan %d info "
              "---------------------------------\n",
              in.uiChan);
    LOG_TABLE("| muxType | allMem | usedMem | timestap | frameType | packVideoNum | packAudioNum | "
              "packLen |\n");
    LOG_TABLE("|%9d|%8d|%9d|%10d|%11d|%14d|%14d|%9d|\n\n", chan.type, chan.allMem, chan.usedMem,
              in.uiTimeStamp, in.uiFrameType, in.uiVideoCnt, in.uiAudioCnt, in.uiOutLen);
}

} // namespace

void MuxUnits::add(const u8 *data, u32 length, u8 nalHeader)
{
    items[count++] = {data, length, nalHeader};
}

void MuxUnits::addFrame(const MUX_IN_DATA_BUFF &in)
{
    if (!in.bVideo)
        return add(in.pNaluAddr[0], in.uiNaluLen[0]);
    if (in.uiNaluNum == 0)
        return;
    const u32 last = count + in.uiNaluNum;
    const VideoCodec *codec = findVideoCodec(in.uiVideoType);
    const UnitHeaders headers = codec ? codec->headers : UnitHeaders{};
    if (in.bKeyFrame && in.uiNaluNum > 1) {
        if (in.pVpsAddr)
            add(in.pVpsAddr, in.uiVpsLen, headers.vps);
        add(in.pSpsAddr, in.uiSpsLen, headers.sps);
        add(in.pPpsAddr, in.uiPpsLen, headers.pps);
    }
    const u8 header = in.bKeyFrame ? headers.keySlice : headers.otherSlice;
    u32 i = 0;
    do
        add(in.pNaluAddr[i], in.uiNaluLen[i], header);
    while (++i < MUX_NALU_MAX && count < last && in.uiNaluLen[i]);
}

u32 audioStreamType(u32 codec)
{
    static constexpr struct {
        u32 codec;
        PackStreamType streamType;
    } rows[] = {
        {AUDIO_ENC_TYPE_G711A, PACK_STREAM_G711A},
        {AUDIO_ENC_TYPE_G722, PACK_STREAM_G722},
        {AUDIO_ENC_TYPE_G726, PACK_STREAM_G726},
        {AUDIO_ENC_TYPE_AAC, PACK_STREAM_AAC},
    };
    for (const auto &row : rows)
        if (row.codec == codec)
            return row.streamType;
    return PACK_STREAM_G711U;
}

bool isFilmSound(u32 codec)
{
    return isMp4Sound(audioStreamType(codec));
}

u32 videoStreamType(u32 type, u32 current)
{
    if (const VideoCodec *codec = findVideoCodec(type))
        return codec->streamType;
    LOG_ERROR("Unknow Video Type %d !!!", type);
    return current;
}

PackFrameType packFrameType(const MUX_IN_DATA_BUFF &in)
{
    if (in.bVideo)
        return in.bKeyFrame ? PACK_FRAME_KEY : PACK_FRAME_OTHER;
    return in.uiFrameType == MUX_FRAME_PRIVATE ? PACK_FRAME_PRIVATE : PACK_FRAME_AUDIO;
}

PACK_TIME packTime()
{
    DATE_TIME now;
    MUX_GetSysTime(&now);
    return {now.year, now.month, now.day, now.hour, now.minute, now.second, 0};
}

i32 openPacker(u32 type, u32 *chan)
{
    MUX_PRM prm = {};
    if (i32 result = getChannel(type, prm)) {
        LOG_ERROR("MuxControl idx %d err %x", MUX_GetChan, result);
        return -1;
    }
    prm.bInsertAud = 1;
    if (i32 result = createChannel(prm)) {
        LOG_ERROR("MuxControl idx %d err %x", MUX_Create, result);
        return -1;
    }
    *chan = prm.chan;
    return 0;
}

void closePacker(u32 chan)
{
    if (MUX_CHAN *found = findChannel(chan))
        releaseChannel(*found);
}

i32 packFrame(MUX_IN_DATA_BUFF &in)
{
    MUX_CHAN *found = findChannel(in.uiChan);
    if (!found)
        return MUX_ERR_CHAN;
    MUX_CHAN &chan = *found;
    if (!chan.isCreated) {
        LOG_ERROR("MUX_Process chan %d is not created", in.uiChan);
        return MUX_ERR_NULL_PTR;
    }
    if (chan.lastVideoPts == 0 && chan.lastAudioPts == 0)
        chan.lastVideoPts = chan.lastAudioPts = in.u64Pts;
    const PackerKind &kind = packerKinds[chan.type];
    if (in.uiNaluLen[0] == 0) {
        LOG_INFO("%s%d", kind.emptyText, in.uiNaluLen[0]);
        return MUX_ERR_NEED_DATA;
    }
    if (in.bVideo && in.uiFps == 0)
        LOG_WARN("WARN : pstInDataBuff->uiFps %d !!!", in.uiFps);

    const i32 result = kind.pack(chan, in);
    if (result == 0 && in.bPrintInfo)
        printInfo(chan, in);
    return result;
}

i32 endFilm(MUX_OUT_INFO &info)
{
    MUX_CHAN *found = findChannel(info.chan);
    if (!found)
        return MUX_ERR_CHAN;
    MUX_CHAN &chan = *found;
    if (chan.type != MUX_MP4) {
        LOG_ERROR("%s out nothing \r", chan.type == MUX_RTP ? "rtp" : "ps");
        return MUX_ERR_TYPE;
    }
    MP4MUX_INDEX_PARAM index = {};
    index.buf = info.pBuf;
    index.size = info.bufSize;
    const u32 status = MP4MUX_BuildIndex(chan.handle, &index);
    info.outLen = index.len;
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
    chan.mp4Delay = 0;
    if (info.outLen == 0) {
        LOG_ERROR("Mp4 build index len err\r");
        return -1;
    }
    return 0;
}

void reportFrame(const MUX_CHAN &chan, MUX_IN_DATA_BUFF &in, const u8 *end, u32 timeStamp)
{
    in.uiOutLen = static_cast<u32>(end - in.pOutBuf);
    in.uiVideoCnt = chan.videoCount;
    in.uiAudioCnt = chan.audioCount;
    in.uiTimeStamp = timeStamp;
}

} // namespace dsp

i32 MuxControl(u32 cmd, void *inBuf, void *outBuf)
{
    static constexpr const char *names[] = {"MUX_GetChan", "MUX_Create",  "MUX_StreamSize",
                                            "MUX_Process", "MUX_OutInfo", "MUX_Destory"};
    if (cmd >= std::size(names))
        return -1;
    const bool isQuestion = cmd == MUX_GetChan || cmd == MUX_StreamSize;
    if (isQuestion && (!inBuf || !outBuf)) {
        LOG_ERROR("%s inBuf %p outBuf %p", names[cmd], inBuf, outBuf);
        return MUX_ERR_NULL_PTR;
    }
    if (!inBuf) {
        LOG_ERROR("%s inBuf %p ", names[cmd], inBuf);
        return MUX_ERR_NULL_PTR;
    }
    switch (cmd) {
    case MUX_GetChan:
        return dsp::getChannel(*static_cast<u32 *>(inBuf), *static_cast<MUX_PRM *>(outBuf));
    case MUX_Create:
        return dsp::createChannel(*static_cast<MUX_PRM *>(inBuf));
    case MUX_StreamSize:
        return dsp::getStreamSize(*static_cast<u32 *>(inBuf), *static_cast<u32 *>(outBuf));
    case MUX_Process:
        return dsp::packFrame(*static_cast<MUX_IN_DATA_BUFF *>(inBuf));
    case MUX_OutInfo:
        return dsp::endFilm(*static_cast<MUX_OUT_INFO *>(inBuf));
    default: { // MUX_Destory
        MUX_CHAN *chan = dsp::findChannel(static_cast<MUX_PRM *>(inBuf)->chan);
        if (!chan)
            return MUX_ERR_CHAN;
        dsp::releaseChannel(*chan);
        return 0;
    }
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
