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
    chan.handle = nullptr;
    if (u32 status = MP4MUX_Create(&chan.mp4, &chan.handle); status != MP4MUX_OK)
        LOG_ERROR("MP4MUX_Create ret = %x", status);
}

/** A new frame rate is no reason: each sample has its own time, and the index would be lost. */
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
    const u32 codec = audioCodecNumbers(in.uiAudioType).mp4Codec;
    const u32 rate = packedSampleRate(in.uiSampleRate, stream.sampleRate);
    if (stream.audioCodec == codec && stream.sampleRate == rate)
        return;
    stream.audioCodec = codec;
    stream.sampleRate = rate;
    restart(chan);
    chan.audioCount = 0;
}

/** The recording's clock in milliseconds; a repeated time stamp counts as one frame period. */
u32 recordingTime(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    if (chan.mp4Clock == 0)
        chan.mp4Clock = static_cast<u32>(in.u64Pts);
    else if (in.bVideo && in.u64Pts == chan.lastVideoPts)
        chan.mp4Clock += in.uiFps ? 1000 / in.uiFps : 40;
    else
        chan.mp4Clock += static_cast<u32>(in.u64Pts - chan.lastMp4Pts);
    chan.lastMp4Pts = in.u64Pts;
    return chan.mp4Clock;
}

/** The clock of the frame's kind: 90 kHz for pictures, the sample rate for sound. */
u32 mediaTime(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in, bool isAudio)
{
    u64 &lastPts = isAudio ? chan.lastAudioPts : chan.lastVideoPts;
    u32 &clock = isAudio ? chan.audioClock : chan.videoClock;
    const u32 audioTicks = packedSampleRate(in.uiSampleRate, defaultSampleRate) / 1000;
    clock += (isAudio ? audioTicks : 90) * static_cast<u32>(in.u64Pts - lastPts);
    lastPts = in.u64Pts;
    return clock;
}

} // namespace
} // namespace dsp

i32 MUX_Mp4_Pack(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    const PackFrameType type = dsp::packFrameType(in);
    const bool isAudio = type == PACK_FRAME_AUDIO;
    if (in.bVideo) {
        dsp::restartVideo(chan, in);
        if (!in.bKeyFrame && !chan.isMp4Started) {
            in.uiOutLen = 0;
            return MUX_ERR_NEED_DATA;
        }
        chan.isMp4Started = true;
    } else if (isAudio) {
        dsp::restartAudio(chan, in);
    }

    MP4MUX_PROC_PARAM call = {};
    call.frame_type = type;
    call.key_frame = in.bKeyFrame;
    call.time_stamp = dsp::recordingTime(chan, in);
    call.frame_no = dsp::frameCount(chan, type);
    call.out_buf = in.pOutBuf;
    call.out_size = in.uiOutBufSize;
    const u32 time = dsp::mediaTime(chan, in, isAudio);

    dsp::MuxUnits units;
    units.addFrame(in);
    for (const dsp::MuxUnit &unit : units) {
        call.data = unit.data;
        call.data_len = unit.length;
        const u32 status = MP4MUX_Process(chan.handle, &call);
        if (status != MP4MUX_OK) {
            LOG_ERROR("MP4MUX_Process ret = %x", status);
            return MUX_GetErrCode(MUX_MP4, status);
        }
        if (call.out_len == 0)
            LOG_ERROR("MP4MUX_Process wrote nothing, frame type %d", call.frame_type);
        call.out_buf += call.out_len;
        call.out_size -= call.out_len;
    }
    dsp::reportFrame(chan, in, call.out_buf, time);
    dsp::frameCount(chan, type)++;
    return 0;
}
