// Frames from a ring of RTP packets.
#include <algorithm>
#include <cstring>
#include <utility>

#include "pack/adts.h"
#include "pack/byte_reader.h"
#include "platform/log.h"
#include "playback/convert/received_payloads.h"
#include "playback/demux/channel.h"
#include "playback/vdec_tsk.h"

LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

constexpr u32 smallestPacket = 12;
constexpr u32 largestPacking = RTP_PACKING_MTAP24;

DEM_PIECE describe(const RTPDEMUX_OUTPUT &output)
{
    return {.data = {output.output_buf, output.output_len},
            .type = output.output_type,
            .timeStamp = output.time_stamp,
            .timeMs = output.time_stamp / 90,
            .isUnitStart = output.nal_start != 0,
            .isUnitEnd = output.nal_end != 0,
            .isFrameEnd = output.frame_end != 0,
            .isEncrypted = output.encrypt != 0};
}

/** What descriptors tell of the track; all 0 without them. */
DSC_AUDIO_INFO soundInfo(const RTPDEMUX_OUTPUT &output)
{
    return output.streamInfo && output.trackInfo ? output.trackInfo->audio : DSC_AUDIO_INFO();
}

/** What the time stamps of sound count in a second. */
u32 soundClock(const RTPDEMUX_OUTPUT &output, u32 aacRate)
{
    const PayloadType *payload = findPayloadType(&PayloadType::codec, output.output_type);
    return payload && payload->clockRate ? payload->clockRate : aacRate;
}

void RtpDemAudioFrame(DEM_CHN &chn, const RTPDEMUX_OUTPUT &output)
{
    // Of AAC only the descriptors tell the rate. Without them it is that at which streams are
    // played.
    constexpr u32 playedRate = 8000;
    constexpr u32 lowestRate = 1000;
    const DSC_AUDIO_INFO info = soundInfo(output);
    const bool isRateKnown = info.sampleRate >= lowestRate;
    const u32 aacRate = isRateKnown ? info.sampleRate : playedRate;

    DEM_PIECE piece = describe(output);
    piece.timeMs = static_cast<u32>(u64{output.time_stamp} * 1000 / soundClock(output, aacRate));
    piece.isTimeGuessed = output.output_type == RTP_AUDIO_AAC && !isRateKnown;
    piece.isUnitStart = true;
    piece.isFrameEnd = true; // the marker of sound may only tell where talk begins
    if (output.output_type != RTP_AUDIO_AAC || piece.isEncrypted ||
        adtsHeaderLength(piece.data) != 0) {
        takeAudio(chn, piece);
        return;
    }
    // The decoder finds frames of AAC by their headers, which standard senders leave out, and hears
    // nothing at a wrong rate.
    forEachAacUnit(piece.data, [&](std::span<const u8> unit) {
        piece.data = unit;
        takeAudio(chn, piece, makeAdtsHeader(aacRate, std::max(info.channels, 1U), unit.size()));
        piece.isUnitStart = false;
    });
}

/** The parameter set of the packet before, which had come before the codec was known. */
void RtpDemLastVideoUnit(DEM_CHN &chn, RTP_HELD_UNIT &held)
{
    const u32 unitEnd = chn.frame.unitEnd;
    chn.frame.unitEnd = 1;
    addUnit(chn, {held.last, held.lastLen});
    chn.frame.unitEnd = unitEnd;
    held.lastLen = held.isPending = 0;
}

void addUnits(DEM_CHN &chn, std::span<const u8> units)
{
    chn.frame.unitEnd = 1;
    ByteReader in(units);
    while (in.rest().size() > 2)
        addUnit(chn, in.take(in.half()));
}

void RtpDemVideoFrame(DEM_CHN &chn, const RTPDEMUX_OUTPUT &output)
{
    const DEM_PIECE piece = describe(output);
    beginPiece(chn, piece);
    switch (output.output_type) {
    case RTP_VIDEO_JPEG:
        addJpeg(chn, piece);
        return;
    case RTP_VIDEO_H264:
    case RTP_VIDEO_H265:
        break;
    case RTP_VIDEO_MPG4:
        LOG_WARN("Demux not support RTP_VIDEO_MPG4");
        return;
    case RTP_VIDEO_MPG2:
        LOG_WARN("Demux not support RTP_VIDEO_MPG2");
        return;
    case RTP_VIDEO_SVAC:
        LOG_WARN("Demux not support RTP_VIDEO_SVAC");
        return;
    default:
        LOG_ERROR("Unknow Stream Type %x !!!", output.output_type);
        return;
    }
    if (piece.isEncrypted && output.output_type == RTP_VIDEO_H265) {
        LOG_WARN("rtp decrypt not support h265!!");
        return;
    }

    DEM_FRM_INFO &frame = chn.frame;
    frame.codecHint = output.output_type;
    if (piece.isEncrypted && output.trackInfo)
        frame.nalType = output.trackInfo->video.nalType;
    if (output.hasGap)
        frame.isUnitOpen = 0;
    if (output.heldUnit && output.heldUnit->isPending)
        RtpDemLastVideoUnit(chn, *output.heldUnit);

    if (piece.isUnitStart)
        addUnit(chn, piece.data);
    else if (output.packet_type == RTP_PACKING_STAP)
        addUnits(chn, piece.data);
    else if (output.packet_type > largestPacking)
        LOG_ERROR("rtp out packet_type err");
    else
        continueUnit(chn, piece.data);
    endPiece(chn);
}

void takeOutput(DEM_CHN &chn, const RTPDEMUX_OUTPUT &output)
{
    u32 code = 0;
    if (DemAudEncTypeCheck(output.output_type, code)) {
        RtpDemAudioFrame(chn, output);
    } else if (DemVideoEncTypeCheck(output.output_type, code)) {
        RtpDemVideoFrame(chn, output);
    } else if (DemPrivateTypeCheck(output.output_type, code)) {
        takePrivate(chn, describe(output));
    } else if (!std::exchange(chn.isFaultTold, 1)) {
        LOG_WARN("RTP stream has sound that can't be played");
    }
}

/** Says once what is missing of a stream from which nothing has come. */
void tellMissing(DEM_CHN &chn, u8 typeByte, u32 status)
{
    constexpr u32 firstControl = 72, lastControl = 76; // RTCP, between the packets
    constexpr u32 mostUnknown = 250; // the first key picture of a live stream may be still to come
    const u32 payloadType = typeByte & 0x7F;
    const bool isPictureEnd = typeByte != payloadType; // the marker
    const bool isControl = payloadType >= firstControl && payloadType <= lastControl;
    if (!isControl && !findPayloadType(&PayloadType::number, payloadType)) {
        if (!std::exchange(chn.isFaultTold, 1))
            LOG_WARN("RTP packets of payload type %u can't be played", payloadType);
    } else if (status == RTPDEMUX_ERR_CODEC && isPictureEnd && ++chn.unknownCount == mostUnknown) {
        LOG_WARN("RTP pictures can't be played without parameter sets of H.264 or H.265");
    }
}

/**
 * The packet at the read index, behind a prefix. The demultiplexer rebuilds headers in it, so it
 * gets a copy while somebody else reads the ring.
 */
std::span<u8> packetAt(DEM_CHN &chn, u32 length)
{
    const bool isShared = chn.chnNum < VDEC_MAX_CHN && g_stVdecObjCommon.repack[chn.chnNum].active;
    const u32 tail = chn.orgBufLen - chn.readIdx;
    if (!isShared && length <= tail && chn.readIdx >= RTPDEMUX_PREFIX)
        return {chn.orgBufAddr + chn.readIdx - RTPDEMUX_PREFIX, length + RTPDEMUX_PREFIX};
    const u32 first = std::min(length, tail);
    memcpy(chn.joinBuf + RTPDEMUX_PREFIX, chn.orgBufAddr + chn.readIdx, first);
    memcpy(chn.joinBuf + RTPDEMUX_PREFIX + first, chn.orgBufAddr, length - first);
    return {chn.joinBuf, length + RTPDEMUX_PREFIX};
}

} // namespace

i32 RtpUnpack(DEM_CHN &chn)
{
    for (u32 pieces = 0; pieces < DEM_PIECE_MAX; pieces++) {
        const i32 found = DemSearchPackStart(chn);
        if (found < 0)
            return DEM_ERR_NEED_DATA;
        const u32 length = static_cast<u32>(found);
        if (length < smallestPacket) {
            LOG_WARN("RtpToPsTransPack packet len = %d, too small and lost this frame!!", length);
            consume(chn, length);
            continue;
        }
        if (isRepeated(chn, length)) {
            consume(chn, length);
            continue;
        }
        const std::span<u8> packet = packetAt(chn, length);
        RTPDEMUX_PROC_PARAM &call = chn.rtp.call;
        call = {packet.data(), static_cast<u32>(packet.size()), 0, 0, nullptr, chn.frame.codecHint};
        const u32 status = RTPDemux_Process(&call, chn.rtp.handle);
        if (call.p_output)
            takeOutput(chn, *call.p_output);
        else
            tellMissing(chn, packet[RTPDEMUX_PREFIX + 1], status);
        consume(chn, length);
        if (chn.isfrmOut)
            return 0;
        if (!call.p_output && status > RTPDEMUX_BAD_PACKET)
            return Dem_GetErrCode(DEM_RTP, status);
    }
    return DEM_ERR_NEED_DATA;
}

} // namespace dsp
