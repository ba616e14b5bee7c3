// RTP packing of one frame. Audio packets are built here, one for each frame.
#include <algorithm>
#include <cstring>

#include "pack/byte_writer.h"
#include "pack/mux_channel.h"
#include "pack/payload_types.h"
#include "platform/log.h"

// Turns one frame of video, audio or private data into RTP packets in the caller's output buffer.
// MUX_Rtp_Pack gives audio to packAudio, which writes prefix, header and data itself; other frames
// go unit by unit through RTPPACK_Process. Both ways share chan.rtp.stStream: the restart
// functions change it first and then hand it to the packer as a whole, so all its fields must stay
// current. Time stamps grow by the distance from the frame before, whose time is kept in chan.
LOG_SOURCE("DSP", "mux");

namespace dsp {
namespace {

// packMedia takes data as encrypted only if all five bytes are non-zero and the fourth is 1, so a
// change here must keep to that.
constexpr u8 encryptBytes[5] = {2, 2, 1, 1, 1};
// The fourth and third bytes share one byte of the extension: 0x21 here, 0x11 for encryptBytes.
constexpr u8 audioEncryptBytes[5] = {2, 2, 1, 2, 1};

/** Starts the packer's stream again when size, codec or frame rate have changed. */
void restartVideo(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    RTPPACK_STREAM_INFO &stream = chan.rtp.stStream;
    PACK_VIDEO_INFO &video = stream.stVideo;
    const u32 ticks = in.uiFps ? ticksPerSecond / in.uiFps : defaultFrameTicks;
    if (video.uiWidth == in.uiWidth && video.uiHeight == in.uiHeight &&
        video.uiFrameTicks == ticks && chan.videoCodec == in.uiVideoType)
        return;
    video.uiWidth = in.uiWidth;
    video.uiHeight = in.uiHeight;
    video.uiFrameTicks = ticks;
    chan.videoCodec = in.uiVideoType;
    stream.uiVideoStreamType = videoStreamType(in.uiVideoType, stream.uiVideoStreamType);
    RTPPACK_ResetStreamInfo(chan.handle, &stream);
    // The frame count starts at 0 again, while the packer's sequence numbers run on, as its reset
    // does not touch them.
    chan.videoCount = 0;
}

void restartAudio(MUX_CHAN &chan, u32 codec)
{
    RTPPACK_STREAM_INFO &stream = chan.rtp.stStream;
    const u32 streamType = audioStreamType(codec);
    // Stream type 0x90, for example, finds the row with payload type 8.
    const u32 payloadType = findPayloadType(&PayloadType::streamType, streamType)->number;
    if (stream.uiAudioPt == payloadType && stream.uiAudioStreamType == streamType)
        return;
    stream.uiAudioPt = payloadType;
    stream.uiAudioStreamType = streamType;
    chan.audioCount = 0;
    if (u32 status = RTPPACK_ResetStreamInfo(chan.handle, &stream); status != PACK_OK)
        LOG_ERROR("Rtp Pack Reset Stream Info Failed, ERROR : %#x !!!", status);
}

void describePicture(u8 *jpegHeader, const MUX_IN_DATA_BUFF &in)
{
    // Sizes count in blocks of 8 pixels, so 1920 by 1080 becomes 240 and 135. The packer's
    // beginUnit reads the quality back at index 5.
    ByteWriter header(jpegHeader);
    header.word(0);
    header.byte(1);  // type: 4:2:0
    header.byte(40); // quality
    header.byte(in.uiWidth / 8);
    header.byte(in.uiHeight / 8);
}

/** The audio packet's prefix and header; answers their length. */
u32 writeAudioHeader(const MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    const RTPPACK_STREAM_INFO &stream = chan.rtp.stStream;
    const bool isEncrypted = in.bEncrypt != 0;
    const u32 size = rtpHeaderSize + (isEncrypted ? rtpEncryptExtensionSize : 0);
    u8 *packet = in.pOutBuf + rtpPrefixSize;
    writeRtpPrefix(in.pOutBuf, size + in.uiNaluLen[0], false);
    // An audio packet holds a whole frame, hence the marker bit in each of them.
    writeRtpHeader(packet, {.payloadType = rtpMarkerBit | stream.uiAudioPt,
                            .sequence = chan.audioCount,
                            .timeStamp = chan.rtpAudioClock,
                            .ssrc = stream.uiAudioSsrc[0],
                            .hasExtension = isEncrypted});
    if (isEncrypted)
        writeRtpEncryptExtension(packet + rtpHeaderSize, audioEncryptBytes);
    return rtpPrefixSize + size;
}

i32 packAudio(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    constexpr u32 headerRoom = rtpPrefixSize + rtpHeaderSize + rtpEncryptExtensionSize;
    const u32 length = in.uiNaluLen[0];
    // Added in 64 bits, since a length near 2^32 would wrap and pass the test. Nothing in chan has
    // changed yet, so a refused frame leaves clock and count as they were.
    if (u64{length} + headerRoom > in.uiOutBufSize) {
        LOG_ERROR("audio frame %d is over out buffer %d", length, in.uiOutBufSize);
        return MUX_ERR_NO_MEM;
    }
    restartAudio(chan, in.uiAudioType);
    // 8 ticks a millisecond: a frame 40 ms later adds 320. A time that goes back also works,
    // because the unsigned result wraps modulo 2^32.
    chan.rtpAudioClock += static_cast<u32>(rtpSpeechClock / 1000 * (in.u64Pts - chan.lastAudioPts));
    chan.lastAudioPts = in.u64Pts;
    u8 *payload = in.pOutBuf + writeAudioHeader(chan, in);
    memcpy(payload, in.pNaluAddr[0], length);
    chan.audioCount++;
    reportFrame(chan, in, payload + length, chan.rtpVideoClock);
    return 0;
}

} // namespace
} // namespace dsp

i32 MUX_Rtp_Pack(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    PackFrameType type = dsp::packFrameType(in);
    if (type == PACK_FRAME_AUDIO)
        return dsp::packAudio(chan, in);

    // Pictures and private data.
    if (in.bVideo)
        dsp::restartVideo(chan, in);
    if (in.bKeyFrame && in.uiAudioType) // the information before it tells of the sound, too
        dsp::restartAudio(chan, in.uiAudioType);
    // 90 ticks a millisecond, so 40 ms add 3600. Private data moves this clock, too.
    chan.rtpVideoClock +=
        static_cast<u32>(dsp::rtpVideoClock / 1000 * (in.u64Pts - chan.lastVideoPts));
    chan.lastVideoPts = in.u64Pts;

    // Fields not set below stay 0, among them bOnePacket and uiStreamIdx: a call packs its unit to
    // the end, for the first source.
    RTPPACK_PROC_PARAM call = {};
    // Each picture counts as a key frame, which lets the information packets go before it.
    if (in.bVideo && in.uiVideoType == VIDEO_ENC_TYPE_MJPEG) {
        type = PACK_FRAME_KEY;
        dsp::describePicture(call.aucJpegHdr, in);
    }
    call.bInterleaved = in.bInterleaved;
    call.uiFrameType = type;
    call.bKeyFrame = type == PACK_FRAME_KEY;
    call.bUnitStart = 1;
    call.bUnitEnd = 1;
    call.uiTimeStamp = chan.rtpVideoClock;
    call.uiFrameNum = chan.videoCount;
    call.pOut = in.pOutBuf;
    call.uiOutSize = in.uiOutBufSize;
    call.uiCompanyCode = dsp::packCompanyCode;
    // Only the information packets before a key frame read the time.
    if (call.bKeyFrame)
        call.stTime = dsp::packTime();
    if (in.bEncrypt)
        std::copy_n(dsp::encryptBytes, sizeof(dsp::encryptBytes), call.aucEncrypt);

    dsp::MuxUnits units;
    units.addFrame(in);
    for (const dsp::MuxUnit &unit : units) {
        // With bFirstUnit a key frame gets its information packets; with bLastUnit packMedia can
        // mark the end of the frame.
        call.bFirstUnit = &unit == units.begin();
        call.bLastUnit = &unit + 1 == units.end();
        call.ucNalHdr = unit.nalHeader;
        call.pData = unit.data;
        call.uiDataLen = unit.length;
        const u32 status = RTPPACK_Process(chan.handle, &call);
        if (status != PACK_OK) {
            LOG_ERROR("%s Failed, %x %d!!!",
                      in.bVideo ? "Video RTP Mux Process" : "RTPPACK_Process", status,
                      call.uiOutLen);
            return MUX_GetErrCode(MUX_RTP, status);
        }
        if (call.uiOutLen == 0)
            LOG_ERROR("RTPPACK_Process Failed, %x %d!!!", status, call.uiOutLen);
        // The next unit follows directly behind, in the room that is left.
        call.pOut += call.uiOutLen;
        call.uiOutSize -= call.uiOutLen;
    }
    chan.videoCount++;
    dsp::reportFrame(chan, in, call.pOut, chan.rtpVideoClock);
    return 0;
}
