// Program-stream packing of one frame.
#include <algorithm>

#include "pack/mux_channel.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "mux");

namespace dsp {
namespace {

constexpr u8 encryptBytes[4] = {2, 2, 1, 1};
constexpr u8 keyDelimiter[] = {0, 0, 0, 1, 0x09, 0x10, 0, 0};
constexpr u8 otherDelimiter[] = {0, 0, 0, 1, 0x09, 0x30, 0, 0};

/** Creates the muxer again when the picture's size or codec has changed. */
bool restartVideo(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    PACK_VIDEO_INFO &video = chan.ps.stStream.stVideo;
    if (video.uiWidth == in.uiWidth && video.uiHeight == in.uiHeight &&
        chan.videoCodec == in.uiVideoType)
        return false;
    video.uiWidth = video.uiClipWidth = in.uiWidth;
    video.uiHeight = video.uiClipHeight = in.uiHeight;
    chan.videoCodec = in.uiVideoType;
    u32 &streamType = chan.ps.stStream.uiVideoStreamType;
    streamType = videoStreamType(in.uiVideoType, streamType);
    if (u32 status = PSMUX_Create(&chan.ps, &chan.handle); status != PACK_OK)
        LOG_ERROR("PSMUX_Create Failed, %x %d!!!", status, in.uiChan);
    chan.videoCount = 0;
    return true;
}

void restartAudio(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in)
{
    PSMUX_STREAM_INFO &stream = chan.ps.stStream;
    u32 streamType = audioCodecNumbers(in.uiAudioType).streamType;
    u32 rate = packedSampleRate(in.uiSampleRate, stream.stAudio.uiSampleRate);
    if (stream.uiAudioStreamType == streamType && stream.stAudio.uiSampleRate == rate)
        return;
    stream.uiAudioStreamType = streamType;
    stream.stAudio.uiSampleRate = rate;
    chan.audioCount = 0;
    if (u32 status = PSMUX_Create(&chan.ps, &chan.handle); status != PACK_OK)
        LOG_ERROR("PSMUX_Create ret = %x", status);
}

/** Moves the clock of the frame's kind on; 45 kHz for pictures. */
u32 advanceClock(MUX_CHAN &chan, const MUX_IN_DATA_BUFF &in, bool isAudio, bool isRestarted)
{
    if (isAudio) {
        u32 passed = static_cast<u32>(in.u64Pts - chan.lastAudioPts);
        chan.audioClock +=
            in.uiSampleRate > defaultSampleRate ? in.uiSampleRate / 1000 * passed / 2 : 4 * passed;
        chan.lastAudioPts = in.u64Pts;
        return chan.audioClock;
    }
    if (!isRestarted)
        chan.videoClock += static_cast<u32>(45 * (in.u64Pts - chan.lastVideoPts));
    chan.lastVideoPts = in.u64Pts;
    return chan.videoClock;
}

} // namespace

i32 packPs(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in)
{
    if (in.uiNaluLen[0] == 0) {
        LOG_INFO("ps pack need more data %d", in.uiNaluLen[0]);
        return MUX_ERR_NEED_DATA;
    }
    bool isAudio = !in.bVideo && in.uiFrameType != MUX_FRAME_PRIVATE;
    bool isKey = in.bVideo && in.bKeyFrame;
    bool isRestarted = in.bVideo && restartVideo(chan, in);
    if (isAudio)
        restartAudio(chan, in);

    MuxUnits units;
    if (in.bVideo) {
        if (chan.insertsDelimiter && in.uiVideoType != VIDEO_ENC_TYPE_H265)
            units.add(isKey ? keyDelimiter : otherDelimiter, sizeof(keyDelimiter), 0);
        addVideoUnits(units, in);
    } else {
        units.add(in.pNaluAddr[0], in.uiNaluLen[0], 0);
    }

    PSMUX_PROC_PARAM call = {};
    call.uiFrameType = in.bVideo ? (isKey ? PACK_FRAME_KEY : PACK_FRAME_OTHER)
                                 : (isAudio ? PACK_FRAME_AUDIO : PACK_FRAME_PRIVATE);
    call.bKeyFrame = isKey;
    call.bUnitStart = 1;
    call.bUnitEnd = 1;
    call.uiScr = call.uiPts = advanceClock(chan, in, isAudio, isRestarted);
    call.uiFrameNum = isAudio ? chan.audioCount : chan.videoCount;
    call.pOut = in.pOutBuf;
    call.uiOutSize = in.uiOutBufSize;
    call.uiCompanyCode = packCompanyCode;
    if (isKey)
        call.stTime = packTime();
    if (in.bEncrypt)
        std::copy_n(encryptBytes, sizeof(encryptBytes), call.aucEncrypt);

    for (const MuxUnit &unit : units) {
        call.bFirstUnit = &unit == units.begin();
        call.bLastUnit = &unit + 1 == units.end();
        call.pData = unit.data;
        call.uiDataLen = unit.length;
        u32 status = PSMUX_Process(chan.handle, &call);
        if (status != PACK_OK) {
            LOG_ERROR("PSMUX_Process ret = %x", status);
            return MUX_GetErrCode(MUX_PS, status);
        }
        if (call.uiOutLen == 0)
            LOG_ERROR("PSMUX_Process Failed, ret = %x", status);
        call.pOut += call.uiOutLen;
        call.uiOutSize -= call.uiOutLen;
    }
    in.uiOutLen = static_cast<u32>(call.pOut - in.pOutBuf);
    in.uiVideoCnt = chan.videoCount;
    in.uiAudioCnt = chan.audioCount;
    in.uiTimeStamp = call.uiPts;
    (isAudio ? chan.audioCount : chan.videoCount)++;
    return 0;
}

} // namespace dsp
