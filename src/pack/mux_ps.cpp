// Program-stream packing of one frame.
#include <algorithm>

#include "pack/mux_channel.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "mux");

namespace dsp {
namespace {

constexpr u32 psTicksPerMs = 45;
constexpr u8 encryptBytes[4] = {2, 2, 1, 1};
constexpr u8 keyDelimiter[] = {0, 0, 0, 1, 0x09, 0x10, 0, 0};
constexpr u8 otherDelimiter[] = {0, 0, 0, 1, 0x09, 0x30, 0, 0};

/** Creates the muxer again when the picture's size or codec has changed. */
void restartVideo(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    PSMUX_STREAM_INFO &stream = chan.ps.stStream;
    PACK_VIDEO_INFO &video = stream.stVideo;
    if (video.uiWidth == in.uiWidth && video.uiHeight == in.uiHeight &&
        chan.videoCodec == in.uiVideoType)
        return;
    video.uiWidth = video.uiClipWidth = in.uiWidth;
    video.uiHeight = video.uiClipHeight = in.uiHeight;
    chan.videoCodec = in.uiVideoType;
    stream.uiVideoStreamType = videoStreamType(in.uiVideoType, stream.uiVideoStreamType);
    if (u32 status = PSMUX_Create(&chan.ps, &chan.handle); status != PACK_OK)
        LOG_ERROR("PSMUX_Create Failed, %x %d!!!", status, in.uiChan);
    chan.videoCount = 0;
}

void restartAudio(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    PSMUX_STREAM_INFO &stream = chan.ps.stStream;
    const u32 streamType = audioStreamType(in.uiAudioType);
    const u32 rate = packedSampleRate(in.uiSampleRate, stream.stAudio.uiSampleRate);
    if (stream.uiAudioStreamType == streamType && stream.stAudio.uiSampleRate == rate)
        return;
    stream.uiAudioStreamType = streamType;
    stream.stAudio.uiSampleRate = rate;
    chan.audioCount = 0;
    if (u32 status = PSMUX_Create(&chan.ps, &chan.handle); status != PACK_OK)
        LOG_ERROR("PSMUX_Create ret = %x", status);
}

} // namespace
} // namespace dsp

i32 MUX_Ps_Pack(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    const PackFrameType type = dsp::packFrameType(in);
    const bool isKey = type == PACK_FRAME_KEY;
    if (in.bVideo)
        dsp::restartVideo(chan, in);
    // The map before a key frame tells of the sound, too.
    if ((isKey && in.uiAudioType) || type == PACK_FRAME_AUDIO)
        dsp::restartAudio(chan, in);
    // Sound and pictures come from packers that begin at different times, so none counts its own.
    const u32 time = static_cast<u32>(dsp::psTicksPerMs * in.u64Pts);

    PSMUX_PROC_PARAM call = {};
    call.uiFrameType = type;
    call.bKeyFrame = isKey;
    call.bUnitStart = 1;
    call.bUnitEnd = 1;
    call.uiScr = call.uiPts = time;
    call.uiFrameNum = dsp::frameCount(chan, type);
    call.pOut = in.pOutBuf;
    call.uiOutSize = in.uiOutBufSize;
    call.uiCompanyCode = dsp::packCompanyCode;
    if (isKey)
        call.stTime = dsp::packTime();
    if (in.bEncrypt)
        std::copy_n(dsp::encryptBytes, sizeof(dsp::encryptBytes), call.aucEncrypt);

    dsp::MuxUnits units;
    if (chan.insertsDelimiter && in.bVideo && in.uiVideoType == VIDEO_ENC_TYPE_H264)
        units.add(isKey ? dsp::keyDelimiter : dsp::otherDelimiter, sizeof(dsp::keyDelimiter));
    units.addFrame(in);
    for (const dsp::MuxUnit &unit : units) {
        call.bFirstUnit = &unit == units.begin();
        call.bLastUnit = &unit + 1 == units.end();
        call.pData = unit.data;
        call.uiDataLen = unit.length;
        const u32 status = PSMUX_Process(chan.handle, &call);
        if (status != PACK_OK) {
            LOG_ERROR("PSMUX_Process ret = %x", status);
            return MUX_GetErrCode(MUX_PS, status);
        }
        if (call.uiOutLen == 0)
            LOG_ERROR("PSMUX_Process Failed, ret = %x", status);
        call.pOut += call.uiOutLen;
        call.uiOutSize -= call.uiOutLen;
    }
    dsp::reportFrame(chan, in, call.pOut, time);
    dsp::frameCount(chan, type)++;
    return 0;
}
