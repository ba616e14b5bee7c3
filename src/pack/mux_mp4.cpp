// MP4 packing of one frame. A recording begins with a key frame.
#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "pack/adts.h"
#include "pack/mux_channel.h"
#include "pack/video_codec.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "mux");

namespace dsp {
namespace {

/** The stream's description with what the frame says of its own kind. */
MP4MUX_STREAM_INFO describe(const MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in, PackFrameType type)
{
    MP4MUX_STREAM_INFO stream = chan.mp4.stream;
    if (in.bVideo) {
        const VideoCodec *codec = findVideoCodec(in.uiVideoType);
        if (codec && codec->isFilm())
            stream.videoCodec = codec->streamType;
        else
            LOG_ERROR("Unknow Video Type %d !!!", in.uiVideoType);
        stream.width = in.uiWidth;
        stream.height = in.uiHeight;
    } else if (type == PACK_FRAME_AUDIO) {
        stream.audioCodec = audioStreamType(in.uiAudioType);
        stream.sampleRate = packedSampleRate(in.uiSampleRate, defaultSampleRate);
    }
    return stream;
}

/** A recording goes on as it began: only a track without samples can change. */
u32 followStream(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in, PackFrameType type)
{
    const MP4MUX_STREAM_INFO stream = describe(chan, in, type);
    if (memcmp(&stream, &chan.mp4.stream, sizeof(stream)) == 0)
        return MP4MUX_OK;
    const u32 status = changeMp4Stream(chan.handle, stream);
    if (status == MP4MUX_OK) {
        chan.mp4.stream = stream;
        frameCount(chan, type) = 0;
    }
    return status;
}

/** The frame's time in milliseconds. One that repeats its time stamp moves all behind it. */
u32 recordingTime(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    if (in.bVideo && chan.isMp4Started && in.u64Pts == chan.lastVideoPts)
        chan.mp4Delay += in.uiFps ? 1000 / in.uiFps : 40;
    return static_cast<u32>(in.u64Pts) + chan.mp4Delay;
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
    if (in.bVideo && !in.bKeyFrame && !chan.isMp4Started) {
        in.uiOutLen = 0;
        return MUX_ERR_NEED_DATA;
    }
    if (u32 status = dsp::followStream(chan, in, type)) {
        LOG_ERROR("MP4 stream can't change, ret = %x", status);
        return MUX_GetErrCode(MUX_MP4, status);
    }

    MP4MUX_PROC_PARAM call = {};
    call.frame_type = type;
    call.key_frame = in.bKeyFrame;
    call.time_stamp = dsp::recordingTime(chan, in);
    call.frame_no = dsp::frameCount(chan, type);
    call.out_buf = in.pOutBuf;
    call.out_size = in.uiOutBufSize;
    const u32 time = dsp::mediaTime(chan, in, type == PACK_FRAME_AUDIO);

    dsp::MuxUnits units;
    units.addFrame(in);
    std::array<std::span<const u8>, std::tuple_size_v<decltype(units.items)>> parts;
    std::ranges::transform(units, parts.begin(), [](const dsp::MuxUnit &unit) {
        return std::span(unit.data, unit.length);
    });
    if (type == PACK_FRAME_AUDIO && in.uiAudioType == AUDIO_ENC_TYPE_AAC) // told in the index
        parts[0] = parts[0].subspan(dsp::adtsHeaderLength(parts[0]));
    if (u32 status = dsp::processMp4Units(chan.handle, call, {parts.data(), units.count})) {
        LOG_ERROR("MP4MUX_Process ret = %x", status);
        return MUX_GetErrCode(MUX_MP4, status);
    }
    chan.isMp4Started |= in.bVideo;
    dsp::reportFrame(chan, in, call.out_buf + call.out_len, time);
    dsp::frameCount(chan, type)++;
    return 0;
}
