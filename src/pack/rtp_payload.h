// How the units of each codec are cut into the payloads of RTP packets. Used by the RTP packer.
#pragma once

#include <algorithm>

#include "pack/byte_writer.h"
#include "pack/rtp_packer.h"

namespace dsp {

/** The unit under way, which may come in pieces over several calls. */
struct RtpUnit {
    u32 position;         // read so far of the current piece
    u32 jpegOffset;       // sent so far of a picture's scan data
    u8 fragmentHeader[2]; // of a NAL unit in fragments
    u8 nalType;
    bool isMarkerDue; // at the next audio frame of its kind
};

/** One packet's payload: a header of the codec's own, then as much of the unit as fits. */
struct RtpPayload {
    ByteWriter out; // the packet
    u32 room;
    const RTPPACK_PROC_PARAM &call;
    RtpUnit &unit;
    u32 streamType;
    bool isUnitStart;
    bool isEncrypted;
    bool needsMarker = false;      // even within a frame
    bool isMiddleFragment = false; // others like it follow, up to the last

    u32 left() const { return room - out.length(); }
    u32 dataLength() const { return std::min(left(), call.uiDataLen - unit.position); }
};

/** Writes the payload header; may move the unit's position over what the header replaces. */
using WriteRtpPayloadHeader = void (*)(RtpPayload &payload);

/** The writer for a stream type; types without a format of their own have no header. */
WriteRtpPayloadHeader rtpVideoFormat(u32 streamType);
WriteRtpPayloadHeader rtpAudioFormat(u32 streamType);

/** Offset of the scan data of a JPEG picture, behind its headers; -1 when there is none. */
i32 findScanData(const u8 *picture, u32 length);

constexpr u8 jpegQualityOfTables = 128; // from here on pictures travel with their own tables

} // namespace dsp
