// MP4 packing of one frame. A recording begins with a key frame.
#include "pack/mux_channel.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "mux");

namespace dsp {
namespace {

/** The muxer takes a changed description only when it is created. */
void restart(MUX_CHAN &chan)
{
    MP4MUX_Detroy(chan.handle);
    if (u32 status = MP4MUX_Create(&chan.mp4, &chan.handle); status != MP4MUX_OK)
        LOG_ERROR("MP4MUX_Create ret = %x", status);
}

void restartVideo(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    MP4MUX_STREAM_INFO &stream = chan.mp4.stream;
    if (stream.width == in.uiWidth && stream.height == in.uiHeight &&
        chan.videoCodec == in.uiVideoType)
        return;
    stream.width = in.uiWidth;
    stream.height = in.uiHeight;
    chan.videoCodec = in.uiVideoType;
    if (in.uiVideoType == VIDEO_ENC_TYPE_MJPEG)
        LOG_ERROR("Unknow Video Type %d !!!", in.uiVideoType);
    else
        stream.videoCodec = videoStreamType(in.uiVideoType, stream.videoCodec);
    restart(chan);
    chan.videoCount = 0;
}

void restartAudio(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    MP4MUX_STREAM_INFO &stream = chan.mp4.stream;
    u32 codec = audioCodecNumbers(in.uiAudioType).mp4Codec;
    u32 rate = packedSampleRate(in.uiSampleRate, stream.sampleRate);
    if (stream.audioCodec == codec && stream.sampleRate == rate)
        return;
    stream.audioCodec = codec;
    stream.sampleRate = rate;
    restart(chan);
    chan.audioCount = 0;
}

/** The recording's clock in milliseconds; a repeated time stamp counts as one frame period. */
u32 advanceClock(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in, bool isAudio)
{
    u64 &lastPts = isAudio ? chan.lastAudioPts : chan.lastVideoPts;
    if (chan.mp4Clock == 0)
        chan.mp4Clock = static_cast<u32>(in.u64Pts);
    else if (in.bVideo && in.u64Pts == lastPts)
        chan.mp4Clock += in.uiFps ? 1000 / in.uiFps : 40;
    else
        chan.mp4Clock += static_cast<u32>(in.u64Pts - chan.lastMp4Pts);
    chan.lastMp4Pts = in.u64Pts;

    u32 passed = static_cast<u32>(in.u64Pts - lastPts);
    if (!isAudio)
        chan.videoClock += 90 * passed;
    else if (in.uiSampleRate > defaultSampleRate)
        chan.audioClock += in.uiSampleRate / 1000 * passed;
    else
        chan.audioClock += 8 * passed;
    lastPts = in.u64Pts;
    return chan.mp4Clock;
}

} // namespace

i32 packMp4(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    if (in.uiNaluLen[0] == 0) {
        LOG_INFO("mp4 pack need more data nalLen %d", in.uiNaluLen[0]);
        return MUX_ERR_NEED_DATA;
    }
    bool isAudio = !in.bVideo && in.uiFrameType != MUX_FRAME_PRIVATE;
    if (in.bVideo) {
        restartVideo(chan, in);
        if (!in.bKeyFrame && !chan.isMp4Started) {
            in.uiOutLen = 0;
            return MUX_ERR_NEED_DATA;
        }
        chan.isMp4Started = true;
    } else if (isAudio) {
        restartAudio(chan, in);
    }

    MuxUnits units;
    if (in.bVideo)
        addVideoUnits(units, in);
    else
        units.add(in.pNaluAddr[0], in.uiNaluLen[0], 0);

    MP4MUX_PROC_PARAM call = {};
    call.frame_type = in.bVideo ? (in.bKeyFrame ? PACK_FRAME_KEY : PACK_FRAME_OTHER)
                                : (isAudio ? PACK_FRAME_AUDIO : PACK_FRAME_PRIVATE);
    call.key_frame = in.bKeyFrame;
    call.time_stamp = advanceClock(chan, in, isAudio);
    call.frame_no = isAudio ? chan.audioCount : chan.videoCount;
    call.out_buf = in.pOutBuf;
    call.out_size = in.uiOutBufSize;
    for (const MuxUnit &unit : units) {
        call.data = unit.data;
        call.data_len = unit.length;
        u32 status = MP4MUX_Process(chan.handle, &call);
        if (status != MP4MUX_OK) {
            LOG_ERROR("MP4MUX_Process ret = %x", status);
            return MUX_GetErrCode(MUX_MP4, status);
        }
        if (call.out_len == 0)
            LOG_ERROR("MP4MUX_Process wrote nothing, frame type %d", call.frame_type);
        call.out_buf += call.out_len;
        call.out_size -= call.out_len;
    }
    in.uiOutLen = static_cast<u32>(call.out_buf - in.pOutBuf);
    in.uiVideoCnt = chan.videoCount;
    in.uiAudioCnt = chan.audioCount;
    in.uiTimeStamp = isAudio ? chan.audioClock : chan.videoClock;
    (isAudio ? chan.audioCount : chan.videoCount)++;
    return 0;
}

} // namespace dsp
