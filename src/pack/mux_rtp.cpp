// RTP packing of one frame. Audio packets are built here, one for each frame.
#include <algorithm>

#include "pack/byte_writer.h"
#include "pack/mux_channel.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "mux");

namespace dsp {
namespace {

constexpr u8 encryptBytes[5] = {2, 2, 1, 1, 1};
constexpr u8 audioEncryptBytes[5] = {2, 2, 1, 2, 1};

/** Starts the packer's stream again when size, codec or frame rate have changed. */
bool restartVideo(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    PACK_VIDEO_INFO &video = chan.rtp.stStream.stVideo;
    u32 ticks = in.uiFps ? ticksPerSecond / in.uiFps : 3600;
    if (video.uiWidth == in.uiWidth && video.uiHeight == in.uiHeight &&
        video.uiFrameTicks == ticks && chan.videoCodec == in.uiVideoType)
        return false;
    video.uiWidth = in.uiWidth;
    video.uiHeight = in.uiHeight;
    video.uiFrameTicks = ticks;
    chan.videoCodec = in.uiVideoType;
    u32 &streamType = chan.rtp.stStream.uiVideoStreamType;
    streamType = videoStreamType(in.uiVideoType, streamType);
    RTPPACK_ResetStreamInfo(chan.handle, &chan.rtp.stStream);
    chan.videoCount = 0;
    return true;
}

RTPPACK_PROC_PARAM newCall(const MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    RTPPACK_PROC_PARAM call = {};
    call.bInterleaved = in.bInterleaved;
    call.bUnitStart = 1;
    call.bUnitEnd = 1;
    call.uiTimeStamp = chan.rtpVideoClock;
    call.uiFrameNum = chan.videoCount;
    call.pOut = in.pOutBuf;
    call.uiOutSize = in.uiOutBufSize;
    call.uiCompanyCode = packCompanyCode;
    if (in.bEncrypt)
        std::copy_n(encryptBytes, sizeof(encryptBytes), call.aucEncrypt);
    return call;
}

/** Packs one unit behind those before it. */
u32 packUnit(MUX_CHAN &chan, RTPPACK_PROC_PARAM &call, const u8 *data, u32 length)
{
    call.pData = data;
    call.uiDataLen = length;
    u32 status = RTPPACK_Process(chan.handle, &call);
    if (status == PACK_OK) {
        call.pOut += call.uiOutLen;
        call.uiOutSize -= call.uiOutLen;
    }
    return status;
}

void finishFrame(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in, const RTPPACK_PROC_PARAM &call)
{
    chan.videoCount++;
    in.uiOutLen = static_cast<u32>(call.pOut - in.pOutBuf);
    in.uiVideoCnt = chan.videoCount;
    in.uiAudioCnt = chan.audioCount;
    in.uiTimeStamp = chan.rtpVideoClock;
}

/** A restarted stream keeps the time of the frame before. */
void advanceVideoClock(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in, bool isRestarted)
{
    if (!isRestarted)
        chan.rtpVideoClock += static_cast<u32>(90 * (in.u64Pts - chan.lastVideoPts));
    chan.lastVideoPts = in.u64Pts;
}

i32 packVideo(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    advanceVideoClock(chan, in, restartVideo(chan, in));

    bool isPicture = in.uiVideoType == VIDEO_ENC_TYPE_MJPEG;
    bool isKey = in.bKeyFrame || isPicture;
    RTPPACK_PROC_PARAM call = newCall(chan, in);
    call.uiFrameType = isKey ? PACK_FRAME_KEY : PACK_FRAME_OTHER;
    call.bKeyFrame = isKey;
    if (isKey)
        call.stTime = packTime();
    if (isPicture) {
        ByteWriter header(call.aucJpegHdr);
        header.word(0);
        header.byte(1);  // type: 4:2:0
        header.byte(40); // quality
        header.byte(in.uiWidth / 8);
        header.byte(in.uiHeight / 8);
    }

    MuxUnits units;
    addVideoUnits(units, in);
    for (const MuxUnit &unit : units) {
        call.bFirstUnit = &unit == units.begin();
        call.bLastUnit = &unit + 1 == units.end();
        call.ucNalHdr = unit.nalHeader;
        u32 status = packUnit(chan, call, unit.data, unit.length);
        if (status != PACK_OK) {
            LOG_ERROR("Video RTP Mux Process Failed, %x %d!!!", status, call.uiOutLen);
            return MUX_GetErrCode(MUX_RTP, status);
        }
        if (call.uiOutLen == 0)
            LOG_ERROR("RTPPACK_Process Failed, %x %d!!!", status, call.uiOutLen);
    }
    finishFrame(chan, in, call);
    return 0;
}

i32 packPrivate(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    advanceVideoClock(chan, in, false);
    RTPPACK_PROC_PARAM call = newCall(chan, in);
    call.uiFrameType = PACK_FRAME_PRIVATE;
    call.bFirstUnit = 1;
    call.bLastUnit = 1;
    u32 status = packUnit(chan, call, in.pNaluAddr[0], in.uiNaluLen[0]);
    if (status != PACK_OK || call.uiOutLen == 0)
        LOG_ERROR("RTPPACK_Process Failed, %x %d!!!", status, call.uiOutLen);
    if (status != PACK_OK)
        return MUX_GetErrCode(MUX_RTP, status);
    finishFrame(chan, in, call);
    return 0;
}

void restartAudio(MUX_CHAN &chan, const AudioCodecNumbers &codec)
{
    RTPPACK_STREAM_INFO &stream = chan.rtp.stStream;
    if (stream.uiAudioPt == codec.payloadType && stream.uiAudioStreamType == codec.streamType)
        return;
    stream.uiAudioPt = codec.payloadType;
    stream.uiAudioStreamType = codec.streamType;
    chan.audioCount = 0;
    if (u32 status = RTPPACK_ResetStreamInfo(chan.handle, &stream); status != PACK_OK)
        LOG_ERROR("Rtp Pack Reset Stream Info Failed, ERROR : %#x !!!", status);
}

i32 packAudio(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    constexpr u32 headerRoom = rtpPrefixSize + rtpHeaderSize + rtpEncryptExtensionSize;
    u32 length = in.uiNaluLen[0];
    if (u64{length} + headerRoom > in.uiOutBufSize) {
        LOG_ERROR("audio frame %d is over out buffer %d", length, in.uiOutBufSize);
        return MUX_ERR_NO_MEM;
    }
    restartAudio(chan, audioCodecNumbers(in.uiAudioType));
    chan.rtpAudioClock += static_cast<u32>(8 * (in.u64Pts - chan.lastAudioPts));
    chan.lastAudioPts = in.u64Pts;

    u32 headerSize = rtpHeaderSize + (in.bEncrypt ? rtpEncryptExtensionSize : 0);
    writeRtpPrefix(in.pOutBuf, headerSize + length, false);
    ByteWriter packet(in.pOutBuf + rtpPrefixSize);
    packet.byte(in.bEncrypt ? 0x90 : 0x80);
    packet.byte(0x80 | chan.rtp.stStream.uiAudioPt);
    packet.half(chan.audioCount);
    packet.word(chan.rtpAudioClock);
    packet.word(chan.rtp.stStream.uiAudioSsrc[0]);
    if (in.bEncrypt)
        writeRtpEncryptExtension(packet.position(), audioEncryptBytes);
    memcpy(in.pOutBuf + rtpPrefixSize + headerSize, in.pNaluAddr[0], length);

    chan.audioCount++;
    in.uiOutLen = rtpPrefixSize + headerSize + length;
    in.uiVideoCnt = chan.videoCount;
    in.uiAudioCnt = chan.audioCount;
    in.uiTimeStamp = chan.rtpVideoClock;
    return 0;
}

} // namespace

i32 packRtp(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    if (in.uiNaluLen[0] == 0) {
        LOG_INFO("rtp pack need more data%d", in.uiNaluLen[0]);
        return MUX_ERR_NEED_DATA;
    }
    if (in.bVideo)
        return packVideo(chan, in);
    return in.uiFrameType == MUX_FRAME_PRIVATE ? packPrivate(chan, in) : packAudio(chan, in);
}

} // namespace dsp
