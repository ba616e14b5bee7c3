// RTP payloads of H.264 (RFC 6184), H.265 (RFC 7798), SVAC and MPEG (RFC 2250).
#include <algorithm>
#include <cstring>
#include <utility>

#include "pack/byte_reader.h"
#include "pack/video_codec.h"
#include "playback/convert/received_payloads.h"
#include "playback/demux/rtp_demuxer.h"

namespace dsp {
namespace {

// Turns the payload of one RTP packet into at most one output piece. takePayload picks a handler
// by the track's codec, and the handler sets flags and packing on the track before it hands a part
// of the payload to output. False means the payload was refused; true without output means it was
// passed over on purpose. Films go through takeFilm, which settles the codec anew for each packet
// from state kept in codec_ and held_, so packets must come in their order. Headers of fragmented
// units are rebuilt inside the payload, which must therefore be writable.
constexpr u8 fragmentStart = 0x80;
// Both codecs use the same two bits: H.264 in the second byte of a fragment, H.265 in the third.
constexpr u8 fragmentEnd = 0x40;

enum H264UnitType : u32 {
    h264Slice = 1,
    h264KeySlice = 5,
    h264Sps = 7,
    h264Pps = 8,
    h264StapA = 24,
    h264StapB = 25,
    h264Mtap16 = 26,
    h264Mtap24 = 27,
    h264FuA = 28,
    h264FuB = 29,
};

enum H265UnitType : u32 {
    h265LastOther = 9,
    h265Vps = 32,
    h265Sps = 33,
    h265Pps = 34,
    h265Aggregation = 48,
    h265Fragment = 49,
    h265Paci = 50,
};

// RFC 2250 puts four bytes before video as well as audio, so takeMpeg serves both.
constexpr u32 mpegHeaderSize = 4;

u32 h264Type(u8 first)
{
    return h264Codec.nal.type(first);
}

/** Whether an aggregation packet has two parameter sets, one right behind the other. */
bool hasParameterSets(std::span<const u8> units, u32 (*typeOf)(u8 first), u32 before, u32 behind)
{
    // Each unit stands behind a 16-bit length. An empty unit counts as type 0 and so breaks a
    // pair. With 7 and 8 wanted, units 7, 8 answer true, but 7, 6, 8 do not.
    ByteReader in(units);
    u32 last = 0;
    while (in.rest().size() > 2) {
        const std::span<const u8> unit = in.take(in.half());
        const u32 type = unit.empty() ? 0 : typeOf(unit[0]);
        if (last == before && type == behind)
            return true;
        last = type;
    }
    return false;
}

} // namespace

// H.264 and H.265 share a handler because the named codec is only a first guess there. A codec
// without a row has no handler.
const RtpDemuxer::Format RtpDemuxer::formats[] = {
    {RTP_VIDEO_H264, RtpMedia::video, &RtpDemuxer::takeFilm},
    {RTP_VIDEO_H265, RtpMedia::video, &RtpDemuxer::takeFilm},
    {RTP_VIDEO_JPEG, RtpMedia::video, &RtpDemuxer::takeJpeg},
    {RTP_VIDEO_SVAC, RtpMedia::video, &RtpDemuxer::takeSvac},
    {RTP_VIDEO_MPG4, RtpMedia::video, &RtpDemuxer::takeWhole},
    {RTP_VIDEO_MPG2, RtpMedia::video, &RtpDemuxer::takeMpeg},
    {RTP_AUDIO_MPEG, RtpMedia::audio, &RtpDemuxer::takeMpeg},
    {RTP_AUDIO_G722, RtpMedia::audio, &RtpDemuxer::takeWhole},
    {RTP_AUDIO_G726, RtpMedia::audio, &RtpDemuxer::takeWhole},
    {RTP_AUDIO_AAC, RtpMedia::audio, &RtpDemuxer::takeWhole},
    {RTP_AUDIO_AAC_RAW, RtpMedia::audio, &RtpDemuxer::takeWhole},
    {RTP_AUDIO_G711A, RtpMedia::audio, &RtpDemuxer::takeWhole},
    {RTP_AUDIO_G711U, RtpMedia::audio, &RtpDemuxer::takeWhole},
    {RTP_AUDIO_PCM, RtpMedia::audio, &RtpDemuxer::takeWhole},
    {RTP_AUDIO_OPUS, RtpMedia::audio, &RtpDemuxer::takeWhole},
    {RTP_AUDIO_DVI4, RtpMedia::other, &RtpDemuxer::takeWhole},
};

const RtpDemuxer::Format *RtpDemuxer::findFormat(u32 codec)
{
    const Format *format = std::find_if(std::begin(formats), std::end(formats),
                                        [codec](const Format &row) { return row.codec == codec; });
    return format == std::end(formats) ? nullptr : format;
}

/** Private data and unknown codecs give no piece. */
bool RtpDemuxer::takePayload(Payload payload)
{
    const Format *format = findFormat(track_->codec);
    return !format || (this->*format->take)(payload);
}

bool RtpDemuxer::takeWhole(Payload payload)
{
    output(payload);
    return true;
}

bool RtpDemuxer::takeMpeg(Payload payload)
{
    if (payload.size() < mpegHeaderSize)
        return false;
    output(payload.subspan(mpegHeaderSize));
    return true;
}

/**
 * H.264 or H.265, whatever the track was said to be: parameter sets tell, else it is what the
 * caller says. The set that comes first is kept, since without a codec it has been refused, and a
 * change from one codec to the other has garbled it. 0: not known yet.
 */
u32 RtpDemuxer::detectCodec(Payload payload)
{
    // Reads the first byte at once, so the payload must not be empty.
    const u32 type = h264Type(payload[0]);
    // What was kept from the packet before becomes the last set, and this packet may fill the
    // other place. A set is thus compared with the very next packet only.
    std::swap(held_.last, held_.current);
    held_.lastLen = std::exchange(held_.currentLen, 0);
    held_.isPending = 0;
    if (type == h264Sps || h265BaseType(payload[0]) == h265Vps) {
        memcpy(held_.current, payload.data(), payload.size());
        held_.currentLen = static_cast<u32>(payload.size());
    }

    if (type == h264StapA || type == h264StapB) {
        // STAP-A has one header byte; STAP-B adds a 16-bit decoding order number.
        const u32 headerSize = type == h264StapA ? 1 : 3;
        if (payload.size() > headerSize &&
            hasParameterSets(payload.subspan(headerSize), h264Type, h264Sps, h264Pps))
            return RTP_VIDEO_H264;
        return codec_;
    }
    // Enciphered payloads count as H.264 from here on and are not compared with a held set.
    if (isEncrypted())
        return RTP_VIDEO_H264;
    // The first byte of an H.265 aggregation is usually 0x60, which is type 0 when read as H.264,
    // so the branch for STAP above does not catch it.
    if (h265BaseType(payload[0]) == h265Aggregation && payload.size() > h265Codec.nal.headerSize &&
        hasParameterSets(payload.subspan(h265Codec.nal.headerSize), h265BaseType, h265Vps, h265Sps))
        return RTP_VIDEO_H265;
    // Without a set from the packet before there is no pair to judge by, and the codec stays as it
    // was.
    if (!held_.lastLen)
        return codec_;

    // The second set may itself be split. Its first fragment names the real type: 0x88 in the
    // second byte is the start bit and type 8, a picture parameter set.
    const bool isFragmentStart =
        (type == h264FuA || type == h264FuB) && payload.size() > 1 && (payload[1] & fragmentStart);
    const u32 started = isFragmentStart ? h264Type(payload[1]) : type;
    if (h264Type(held_.last[0]) == h264Sps && started == h264Pps) {
        // Tells RtpDemVideoFrame to add the held set before the unit of this packet.
        held_.isPending = 1;
        return RTP_VIDEO_H264;
    }
    // H.265 has a two-byte unit header, so the fragment header is the third byte: 0xA1 is the
    // start bit and type 33, a sequence parameter set.
    const bool isH265Fragment = h265BaseType(payload[0]) == h265Fragment && payload.size() > 2 &&
                                (payload[2] & fragmentStart);
    const u32 startedH265 =
        isH265Fragment ? payload[2] & h265Codec.nal.typeMask : h265BaseType(payload[0]);
    if (h265BaseType(held_.last[0]) == h265Vps &&
        (startedH265 == h265Sps || startedH265 == h265Pps)) {
        held_.isPending = 1;
        return RTP_VIDEO_H265;
    }
    return codec_;
}

bool RtpDemuxer::takeFilm(Payload payload)
{
    // The device gives JPEG pictures the payload type of its films, whose units never begin so.
    track_->hasPictures = payload[0] == 0 && (track_->hasPictures || beginsWholeJpeg(payload));
    // Once a whole JPEG has begun, later payloads count as pictures as long as their first byte is
    // 0; another first byte ends this.
    if (track_->hasPictures) {
        codec_ = track_->codec = RTP_VIDEO_JPEG;
        const bool isTaken = takeJpeg(payload);
        track_->codec = RTP_VIDEO_H264; // the next packet can be one of a film again
        return isTaken;
    }
    codec_ = detectCodec(payload);
    // Refused until the codec is known. A parameter set is not lost by that, as detectCodec has
    // already kept it.
    if (codec_ != RTP_VIDEO_H264 && codec_ != RTP_VIDEO_H265)
        return false;
    track_->codec = codec_;
    // Single units do not set the packing, so a value left from an earlier packet must go.
    track_->packing = 0;
    return codec_ == RTP_VIDEO_H264 ? takeH264(payload) : takeH265(payload);
}

/** A receiver cannot look into enciphered units. */
void RtpDemuxer::recordEncrypted(u32 nalType)
{
    // Types 5, 7 and 8 make a key frame, 1 another frame. The rest, such as 6, are unknown and
    // leave nalType 0.
    DSC_VIDEO_INFO &info = track_->info.video;
    const bool isKey = nalType == h264KeySlice || nalType == h264Sps || nalType == h264Pps;
    info.frameKind = isKey                  ? DSC_FRAME_KEY
                     : nalType == h264Slice ? DSC_FRAME_OTHER
                                            : DSC_FRAME_UNKNOWN;
    info.nalType = info.frameKind == DSC_FRAME_UNKNOWN ? 0 : nalType;
}

/** The header byte of an enciphered unit stands apart, before the data. */
bool RtpDemuxer::takeSingleUnit(Payload payload)
{
    track_->flags |= RTP_NAL_START | RTP_NAL_END;
    output(payload.subspan(isEncrypted() ? 1 : 0));
    return true;
}

/**
 * A part of a unit behind `headerSize` bytes. The unit's own header is rebuilt in the last byte
 * before its first part; an enciphered one has it only when the header is long.
 */
bool RtpDemuxer::takeFragment(Payload payload, u32 headerSize)
{
    // The length check also covers the read of the second byte below.
    if (payload.size() < headerSize)
        return false;
    const u8 fragment = payload[1];
    // The start bit goes first: a fragment with both bits, which RFC 6184 forbids, is flagged as a
    // start only.
    const bool isStart = fragment & fragmentStart;
    if (isStart)
        track_->flags |= RTP_NAL_START;
    else if (fragment & fragmentEnd)
        track_->flags |= RTP_NAL_END;
    const bool hasHeader = isStart && (headerSize > 2 || !isEncrypted());
    // Overwrites the last header byte, so the fragment byte had to be read before. For FU-A, 7C 85
    // becomes 7C 65, and output begins at 65. Later fragments begin behind the whole header.
    if (hasHeader)
        payload[headerSize - 1] = h264Codec.nal.withType(payload[0], h264Type(fragment));
    output(payload.subspan(headerSize - hasHeader));
    return true;
}

bool RtpDemuxer::takeH264(Payload payload)
{
    struct Aggregation {
        u32 packing;
        u32 headerSize;
    };
    // Indexed by type minus 24, so the rows must keep the order of the types. All but STAP-A carry
    // a 16-bit decoding order number behind the first byte.
    constexpr Aggregation aggregations[] = {{RTP_PACKING_STAP, 1},
                                            {RTP_PACKING_STAP, 3},
                                            {RTP_PACKING_MTAP16, 3},
                                            {RTP_PACKING_MTAP24, 3}};

    // Type 0 and types above 29 are passed over without being refused.
    const u32 type = h264Type(payload[0]);
    if (type == 0 || type > h264FuB)
        return true;
    if (type >= h264StapA && type <= h264Mtap24) {
        const Aggregation &aggregation = aggregations[type - h264StapA];
        if (payload.size() < aggregation.headerSize)
            return false;
        track_->packing = aggregation.packing;
        output(payload.subspan(aggregation.headerSize));
        return true;
    }
    // Must come before takeSingleUnit, which cuts off the header byte of an enciphered unit.
    if (type < h264StapA) {
        if (isEncrypted())
            recordEncrypted(type);
        return takeSingleUnit(payload);
    }
    track_->packing = type == h264FuA ? RTP_PACKING_FU_A : RTP_PACKING_FU_B;
    // Only the first fragment records the type, which then stands for the rest of the unit. The
    // size is checked here because takeFragment checks it later.
    if (isEncrypted() && payload.size() > 1 && (payload[1] & fragmentStart))
        recordEncrypted(h264Type(payload[1]));
    return takeFragment(payload, type == h264FuA ? 2 : 4);
}

bool RtpDemuxer::takeH265(Payload payload)
{
    constexpr NalFormat nal = h265Codec.nal;
    const u32 type = nal.type(payload[0]);
    if (type == h265Paci)
        return true;
    if (type == h265Aggregation) {
        if (payload.size() < nal.headerSize)
            return false;
        // The units behind the header have 16-bit lengths as in a STAP, so addUnits can split
        // both.
        track_->packing = RTP_PACKING_STAP;
        output(payload.subspan(nal.headerSize));
        return true;
    }
    const bool isFragment = type == h265Fragment;
    if (isFragment && payload.size() < 3)
        return false;
    // A whole unit is treated as a fragment that is first and last, so that one test of the frame
    // kind serves both.
    const u8 fragment = isFragment ? payload[2] : fragmentStart | fragmentEnd;
    const u32 unitType = isFragment ? fragment & nal.typeMask : type;
    if (isEncrypted() && (fragment & fragmentStart)) {
        const bool isKey = nal.isKeySlice(unitType) || unitType == h265Sps;
        track_->info.video.frameKind = isKey                       ? DSC_FRAME_KEY
                                       : unitType <= h265LastOther ? DSC_FRAME_OTHER
                                                                   : DSC_FRAME_UNKNOWN;
    }
    if (!isFragment) {
        track_->flags |= RTP_NAL_START | RTP_NAL_END;
        output(payload);
    } else if (fragment & fragmentStart) {
        track_->flags |= RTP_NAL_START;
        // Moves the two-byte unit header up against the data. The second byte must move first,
        // since the next line overwrites it: 62 01 93 becomes 62 26 01, and output begins at 26.
        payload[2] = payload[1];
        payload[1] = nal.withType(payload[0], unitType);
        output(payload.subspan(1));
    } else {
        if (fragment & fragmentEnd)
            track_->flags |= RTP_NAL_END;
        output(payload.subspan(3));
    }
    return true;
}

bool RtpDemuxer::takeSvac(Payload payload)
{
    constexpr u8 headMark = 0x5C;
    constexpr u32 largestHead = 19;
    // Must be tested before the type: 0x5C read as an H.264 header is type 28, and the payload
    // would be taken for a fragment.
    if (payload[0] == headMark && payload.size() <= largestHead && !output_.output_len) {
        track_->flags |= RTP_NAL_START | RTP_NAL_END;
        output(payload);
        return true;
    }
    const u32 type = h264Type(payload[0]);
    if (type == h264FuA)
        return takeFragment(payload, 2);
    // Other types from 24 up are passed over; those below are whole units.
    return type >= h264StapA || takeSingleUnit(payload);
}

} // namespace dsp
