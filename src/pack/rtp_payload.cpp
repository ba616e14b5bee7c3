// RTP payloads of H.264 (RFC 6184), H.265 (RFC 7798), JPEG (RFC 2435), MPEG video and audio
// (RFC 2250) and AAC (RFC 3640).
#include "pack/rtp_payload.h"

#include <algorithm>
#include <span>

#include "pack/video_codec.h"
#include "picture/jpeg_segments.h"

namespace dsp {
namespace {

u32 startCodeSize(const u8 *unit, u32 length)
{
    bool isShort = length >= 3 && unit[0] == 0 && unit[1] == 0 && unit[2] == 1;
    return std::min<u32>(length, isShort ? 3 : 4);
}

/** NAL units that fit go whole, others in fragments behind their own header as a fragment's. */
template <const VideoCodec &codec>
void writeNalHeader(RtpPayload &payload)
{
    constexpr NalFormat nal = codec.nal;
    constexpr u8 startBit = 0x80;
    constexpr u8 endBit = 0x40;
    const RTPPACK_PROC_PARAM &call = payload.call;
    RtpUnit &unit = payload.unit;
    u8 fragmentBits = 0;
    if (payload.isUnitStart) {
        unit.position = startCodeSize(call.pData, call.uiDataLen);
        const u32 length = call.uiDataLen - unit.position;
        // A header of one byte comes beside the data of an encrypted unit, not in it.
        const bool isHeaderApart = payload.isEncrypted && nal.headerSize == 1;
        if ((call.bUnitEnd || length < nal.headerSize) &&
            length + isHeaderApart <= payload.left()) {
            if (isHeaderApart)
                payload.out.byte(call.ucNalHdr);
            return;
        }
        const u8 *header = isHeaderApart ? &call.ucNalHdr : call.pData + unit.position;
        std::copy_n(header, nal.headerSize, unit.fragmentHeader);
        unit.fragmentHeader[0] = nal.withType(header[0], nal.fragmentType);
        unit.nalType = nal.type(header[0]);
        unit.position += isHeaderApart ? 0 : nal.headerSize;
        fragmentBits = startBit;
    } else if (call.uiDataLen - unit.position >= payload.left() - nal.headerSize) {
        payload.isMiddleFragment = true;
    } else if (call.bUnitEnd) {
        fragmentBits = endBit;
    }
    payload.out.copy(unit.fragmentHeader, nal.headerSize);
    payload.out.byte(fragmentBits | unit.nalType);
}

void writeJpegHeader(RtpPayload &payload)
{
    const RTPPACK_PROC_PARAM &call = payload.call;
    const u8 *header = call.aucJpegHdr;
    payload.out.byte(header[0]);
    payload.out.bits(24, payload.unit.jpegOffset);
    payload.out.copy(header + 4, 4);
    if (payload.isUnitStart && call.bJpegStrip && header[5] >= jpegQualityOfTables) {
        i32 scan = findScanData(call.pData, call.uiDataLen);
        if (scan >= 0 && static_cast<u32>(scan) + 4 <= payload.left()) {
            payload.out.half(0);
            payload.out.half(static_cast<u32>(scan));
            payload.out.copy(call.pData, static_cast<u32>(scan));
            payload.unit.position = static_cast<u32>(scan);
        }
    }
    payload.unit.jpegOffset += payload.dataLength();
}

void writeMpeg2Header(RtpPayload &payload)
{
    const RTPPACK_PROC_PARAM &call = payload.call;
    bool isKey = call.uiFrameType == PACK_FRAME_KEY;
    payload.out.bits(6, 0);
    payload.out.bits(10, call.uiTemporalRef);
    payload.out.bits(2, 0);
    payload.out.bits(1, call.bKeyFrame && call.bUnitStart);
    payload.out.bits(1, call.bUnitStart != 0);
    payload.out.bits(1, call.bUnitEnd != 0);
    payload.out.bits(3, isKey ? 1 : 2);
    payload.out.byte(isKey ? 0 : 0x0F);
}

void writeMpeg4Header(RtpPayload &payload)
{
    if (payload.isUnitStart && payload.isEncrypted) {
        payload.out.byte(payload.call.ucNalHdr);
        payload.out.byte(payload.call.ucExtra);
    }
}

void writeAacHeader(RtpPayload &payload)
{
    if (payload.isUnitStart) {
        payload.out.half(16); // bits of access-unit headers
        payload.out.half((payload.call.uiDataLen - payload.unit.position) << 3);
    }
}

void writeMpegAudioHeader(RtpPayload &payload)
{
    payload.out.half(0);
    payload.out.half(payload.unit.position);
}

/** Audio types 0x9A and 0x9B; the first frame after one of the higher kinds has the marker. */
void writeNibbleAudioHeader(RtpPayload &payload)
{
    bool isTypeA = payload.streamType == 0x9A;
    u32 kind = payload.call.pData[0] >> 3 & 0x0F;
    if (kind < (isTypeA ? 8 : 9) && payload.unit.isMarkerDue) {
        payload.needsMarker = true;
        payload.unit.isMarkerDue = false;
    } else if (kind >= 9 && kind <= (isTypeA ? 11 : 9)) {
        payload.unit.isMarkerDue = true;
    }
    payload.out.byte(payload.call.uiAudioNibble << 4);
}

struct Format {
    u32 streamType;
    WriteRtpPayloadHeader writeHeader;
};

WriteRtpPayloadHeader findFormat(std::span<const Format> formats, u32 streamType)
{
    for (const Format &format : formats)
        if (format.streamType == streamType)
            return format.writeHeader;
    return [](RtpPayload &) {};
}

} // namespace

WriteRtpPayloadHeader rtpVideoFormat(u32 streamType)
{
    static constexpr Format formats[] = {
        {PACK_STREAM_H264, writeNalHeader<h264Codec>},
        {PACK_STREAM_H264_PRIVATE, writeNalHeader<h264Codec>},
        {PACK_STREAM_H265, writeNalHeader<h265Codec>},
        {PACK_STREAM_MJPEG, writeJpegHeader},
        {PACK_STREAM_MPEG2, writeMpeg2Header},
        {PACK_STREAM_MPEG4, writeMpeg4Header},
    };
    return findFormat(formats, streamType);
}

WriteRtpPayloadHeader rtpAudioFormat(u32 streamType)
{
    static constexpr Format formats[] = {
        {PACK_STREAM_AAC, writeAacHeader},
        {PACK_STREAM_MPEG1_AUDIO, writeMpegAudioHeader},
        {PACK_STREAM_MPEG2_AUDIO, writeMpegAudioHeader},
        {0x9A, writeNibbleAudioHeader},
        {0x9B, writeNibbleAudioHeader},
    };
    return findFormat(formats, streamType);
}

i32 findScanData(const u8 *picture, u32 length)
{
    const std::span<const u8> scan = findJpegSegment({picture, length}, jpegScan);
    return scan.empty() ? -1 : static_cast<i32>(scan.data() + scan.size() - picture);
}

} // namespace dsp
