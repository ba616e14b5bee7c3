// Pictures of RTP packets: fragments become units with start codes again, and the first bytes tell
// the kind of the frame.
#include <algorithm>
#include <utility>

#include "pack/byte_reader.h"
#include "pack/byte_writer.h"
#include "pack/video_codec.h"
#include "playback/convert/received_payloads.h"
#include "playback/convert/rtp_to_ps_converter.h"
#include "playback/convert/video_headers.h"
#include "playback/jpeg_tables.h"

namespace dsp {
namespace {

// The two flag bits in the fragment header, which is the second byte of an H.264 packet and the
// third of an H.265 one.
constexpr u8 fragmentStart = 0x80;
constexpr u8 fragmentEnd = 0x40;

} // namespace

void RtpToPsConverter::takeVideo(Payload payload)
{
    constexpr u32 h265Private = 0xB2;
    switch (videoType()) {
    case PACK_STREAM_H264:
        return takeH264(payload);
    case PACK_STREAM_H265:
    case h265Private:
        return takeH265(payload);
    case PACK_STREAM_MJPEG:
        return takeMjpeg(payload);
    case PACK_STREAM_MPEG4:
        return takeMpeg4(payload);
    case 1:
    case PACK_STREAM_MPEG2:
        return takeMpeg2(payload);
    default:
        return takeOtherVideo(payload);
    }
}

/** Writes what goes before the first unit of a frame. */
void RtpToPsConverter::beginFrame(bool isKey)
{
    // writeVideo clears needsVideoPts_ with the first data of a frame, so later units and
    // fragments return here and get no second pack header or map. Set frameKind_ before the call,
    // as the next step leaves out the pack header of B frames.
    if (!needsVideoPts_)
        return;
    if (frameKind_ != KIND_B)
        writePack();
    if (isKey)
        writeMap();
}

// Puts the stored sets before a key frame. It has to run after beginFrame and before the frame's
// first writeVideo, which clears needsVideoPts_ and so turns this into a no-op. takeH264 and
// takeH265 clear hasSets_ when the stream brings an SPS of its own, or the sets would stand there
// twice.
void RtpToPsConverter::writeParameterSets()
{
    if (!needsVideoPts_ || !hasSets_ || frameKind_ != KIND_I)
        return;
    // writeVideo stamps a unit with pts_, so the sets borrow the clock reference as their time and
    // the picture gets its own back after the loop.
    const u32 pts = pts_;
    pts_ = scr_;
    for (const Payload set : {sps_.data(), pps_.data()})
        writeVideo({.hasStartCode = true, .endsUnit = true, .data = set, .kind = KIND_I});
    pts_ = pts;
}

void RtpToPsConverter::writeVideo(PS_PES_REQ unit)
{
    constexpr u32 videoId = 0xE0;
    // An empty unit leaves before needsVideoPts_ is cleared, so the next one with data still
    // counts as the first of its frame. A prefix without data is not written either.
    if (unit.data.empty())
        return;
    unit.streamId = videoId;
    unit.hasPts = needsVideoPts_;
    unit.pts = pts_;
    needsVideoPts_ = false;
    writePes(unit);
}

void RtpToPsConverter::writePlainVideo(Payload payload)
{
    // These codecs are passed on without being split into units, so the RTP marker tells where the
    // frame ends.
    writeVideo({.endsUnit = hasMarker_, .data = payload, .kind = frameKind_});
}

/** Behind its header byte. */
void RtpToPsConverter::readSps(Payload sps)
{
    // Works on a copy, because the escape bytes are taken out in place and the input packet has to
    // stay as it is. What lies beyond 256 bytes is not read.
    u8 bytes[256];
    const u32 length = static_cast<u32>(std::min(sps.size(), sizeof(bytes)));
    std::copy_n(sps.data(), length, bytes);
    ByteReader in({bytes, length - zor_H264_ebsp_to_rbsp(bytes, length)});
    in.byte();
    SEEK_VIDEO_INFO_EX info = {};
    // A set that cannot be read leaves the former picture data in place.
    if (!zor_H264_InterpretSPS_x(&in, &info))
        return;
    useVideoInfo(info);
    stream_.video.uiAttrE = 0;
}

void RtpToPsConverter::takeH264(Payload payload)
{
    enum UnitType : u32 { keySlice = 5, sei, sps, pps, delimiter, aggregate = 24 };
    const u32 type = h264Codec.nal.type(payload[0]);
    const bool isFragment = type == h264Codec.nal.fragmentType;
    const bool isClear = !stream_.encryptMode;
    if (type == sei || (isFragment && payload.size() < 2))
        return;
    if (type == aggregate)
        return takeH264Aggregate(payload);

    // The slice header of an encrypted stream cannot be read, so the unit type decides: 5 is a key
    // frame, the rest count as P and never as B. For a clear stream the result of the slice reader
    // is used as a Kind directly, so the order of Kind must not change.
    const auto sliceKind = [&](u32 unitType, Payload slice) {
        if (!isClear)
            return unitType == keySlice ? KIND_I : KIND_P;
        return static_cast<Kind>(
            get_h264_slice_type_avc(slice.data(), static_cast<u32>(slice.size())));
    };
    if (isFragment) {
        const Payload data = payload.subspan(2);
        const u32 unitType = h264Codec.nal.type(payload[1]);
        const bool isStart = payload[1] & fragmentStart;
        // Only the first fragment holds the slice header; the later ones go on with the frameKind_
        // found here.
        if (isStart) {
            startsVideo_ = true;
            frameKind_ = sliceKind(unitType, data);
        }
        // The unit's own header byte comes from both bytes of the fragment: the upper bits of the
        // first and the type in the second. 0x7C 0x85 gives type 5 and the header 0x65.
        const u8 header = h264Codec.nal.withType(payload[0], unitType);
        beginFrame(isStart && frameKind_ == KIND_I);
        if (isStart)
            writeParameterSets();
        // A start code and the header go before the first fragment only. In an encrypted stream
        // the header byte is left out, just as whole units lose their first byte below.
        return writeVideo({.hasStartCode = isStart,
                           .endsUnit = (payload[1] & fragmentEnd) != 0,
                           .prefix = {&header, isStart && isClear ? 1U : 0U},
                           .data = data,
                           .kind = frameKind_});
    }

    if (type == sps) {
        hasSets_ = false;
        if (!param_.copiesDescriptors)
            readSps(payload);
    }
    if (type == sps || type == pps) {
        frameKind_ = KIND_I;
    } else if (type == delimiter) {
        // The top three bits of a delimiter tell which slices may follow: 0x10 gives 0 and I, 0x30
        // gives 1 and P, 0xF0 gives 7 and B. Without a second byte it counts as I.
        const u32 pictures = payload.size() > 1 ? payload[1] >> 5 : 0;
        frameKind_ = pictures == 0 ? KIND_I : pictures == 1 ? KIND_P : KIND_B;
    } else {
        frameKind_ = sliceKind(type, payload.subspan(1));
    }
    beginFrame(frameKind_ == KIND_I);
    writeParameterSets();
    startsVideo_ = true;
    writeVideo({.hasStartCode = true,
                .endsUnit = true,
                .data = isClear ? payload : payload.subspan(1),
                .kind = frameKind_});
}

// Treats the packet as the beginning of a key frame whatever units it holds. It does not go
// through beginFrame, so the pack header and the map are written even when the frame has already
// begun.
void RtpToPsConverter::takeH264Aggregate(Payload payload)
{
    constexpr u32 sps = 7;
    frameKind_ = KIND_I;
    writePack();
    writeMap();
    writeParameterSets();
    ByteReader in(payload.subspan(1));
    // Each unit has a size of two bytes before it, so two bytes or fewer cannot hold another unit.
    // A size of 0 is skipped.
    while (in.rest().size() > 2) {
        const u32 size = in.half();
        const Payload unit = in.take(size);
        if (unit.empty())
            continue;
        if (h264Codec.nal.type(unit[0]) == sps) {
            readSps(unit);
            hasSets_ = false;
        }
        startsVideo_ = true;
        writeVideo({.hasStartCode = true, .endsUnit = true, .data = unit, .kind = KIND_I});
    }
}

/** The type of a slice, as OPENHEVC_GetFrameTypeFromSlice tells it. */
i32 RtpToPsConverter::readH265Slice(u8 first, u8 second, Payload behind) const
{
    // The reader wants the unit header and the slice in one piece, but a fragment's header is
    // rebuilt and lies elsewhere. Two header bytes and up to 30 behind them are joined here.
    u8 head[32] = {first, second};
    const size_t length = std::min(behind.size(), sizeof(head) - 2);
    std::copy_n(behind.data(), length, head + 2);
    return OPENHEVC_GetFrameTypeFromSlice(head, static_cast<i32>(length + 2));
}

void RtpToPsConverter::takeH265(Payload payload)
{
    enum UnitType : u32 { vps = 32, sps = 33, aggregate = 48, content = 50 };
    enum SliceType : i32 { sliceB, sliceP, sliceI };
    const u32 type = h265Codec.nal.type(payload[0]);
    if (type == aggregate || type == content || payload.size() < 3)
        return;

    if (type == h265Codec.nal.fragmentType) {
        const Payload data = payload.subspan(3);
        const bool isStart = payload[2] & fragmentStart;
        // The type moves from the low six bits of the third byte into the first, and the second
        // stays. 0x62 0x01 0x93 has type 19 and becomes 0x26 0x01.
        const u8 header[] = {h265Codec.nal.withType(payload[0], payload[2] & 0x3F), payload[1]};
        const bool isKey = isStart && readH265Slice(header[0], header[1], data) == sliceI;
        if (isStart)
            startsVideo_ = true;
        if (isKey)
            frameKind_ = KIND_KEY_FRAGMENT;
        beginFrame(isKey);
        return writeVideo({.hasStartCode = isStart,
                           .endsUnit = (payload[2] & fragmentEnd) != 0,
                           .prefix = {header, isStart ? sizeof(header) : 0},
                           .data = data,
                           .kind = frameKind_});
    }

    // VPS and SPS open a key frame, so that the map stands before them and not between them and
    // the picture.
    bool isKey = type == vps || type == sps;
    if (type == sps) {
        hasSets_ = false;
        frameKind_ = KIND_I;
        if (!param_.copiesDescriptors) {
            u8 bytes[256];
            const size_t length = std::min(payload.size(), sizeof(bytes));
            std::copy_n(payload.data(), length, bytes);
            PACK_VIDEO_INFO &video = stream_.video;
            OPENHEVC_GetPicSizeFromSPS(bytes, static_cast<i32>(length), &video.uiWidth,
                                       &video.uiHeight);
            video.uiAttrA = video.uiAttrE = 0;
            video.uiFrameTicks = 3600; // 25 pictures a second
        }
    } else if (type < vps) {
        const i32 slice = readH265Slice(payload[0], payload[1], payload.subspan(2));
        isKey = slice == sliceI;
        // Units that are no slices, such as PPS and SEI, and slices with a negative result keep
        // the kind found before.
        if (slice >= 0)
            frameKind_ = slice == sliceI ? KIND_I : slice == sliceP ? KIND_P : KIND_B;
    }
    beginFrame(isKey);
    writeParameterSets();
    startsVideo_ = true;
    writeVideo({.hasStartCode = true, .endsUnit = true, .data = payload, .kind = frameKind_});
}

/** RFC 2435: a picture without headers gets them from the fields of the packet. */
void RtpToPsConverter::takeMjpeg(Payload payload)
{
    constexpr u32 headerSize = 8;
    constexpr u32 mapInterval = 100;
    if (payload.size() < headerSize)
        return;
    ByteReader in(payload);
    in.byte();
    const u32 offset = in.bits(24);
    in.byte();
    const u32 quality = std::clamp(in.byte(), 1U, 100U);
    // Sizes travel in blocks of 8 pixels: 240 stands for 1920.
    const u32 width = 8 * in.byte();
    const u32 height = 8 * in.byte();

    if (needsVideoPts_) {
        writePack();
        if (mjpegCount_++ % mapInterval == 0) {
            frameKind_ = KIND_P;
        } else {
            stream_.video.uiWidth = width;
            stream_.video.uiHeight = height;
            writeMap();
            frameKind_ = KIND_I;
        }
    }
    // Only the packet with offset 0 begins a picture. If it already starts with a whole JPEG, a
    // second set of headers would spoil it.
    if (!offset && !beginsWholeJpeg(payload)) {
        constexpr u8 comment[] = {'z', 'o', 'r', 't', 'i', 'v', 'a', 'n', 'e'};
        constexpr u8 components[] = {3, 0, 0x22, 0, 1, 0x11, 1, 2, 0x11, 1};
        constexpr u8 scan[] = {3, 0, 0x00, 1, 0x11, 2, 0x11, 0, 63, 0};
        u8 tables[2 * jpegTableSize];
        scaleJpegTables(quality, tables);
        // Exactly as long as the headers: 2 bytes for the start, 13 for the comment, 138 for two
        // quantization tables, 19 for the frame and 14 for the scan, which leaves 432 for the
        // Huffman tables. Whoever lengthens one of them must enlarge this too.
        u8 header[618];
        ByteWriter out(header);
        out.half(0xFFD8);
        beginJpegSegment(out, 0xFFFE, sizeof(comment));
        out.copy(comment, sizeof(comment));
        for (u32 table = 0; table < 2; table++) {
            beginJpegSegment(out, 0xFFDB, 1 + jpegTableSize);
            out.byte(table);
            out.copy(tables + table * jpegTableSize, jpegTableSize);
        }
        beginJpegSegment(out, 0xFFC0, 5 + sizeof(components));
        out.byte(8);
        out.half(height);
        out.half(width);
        out.copy(components, sizeof(components));
        writeHuffmanTables(out);
        beginJpegSegment(out, 0xFFDA, sizeof(scan));
        out.copy(scan, sizeof(scan));
        // The headers do not end the unit, as the coded data follows as its continuation.
        writeVideo({.data = {header, out.length()}, .kind = frameKind_});
    }
    writePlainVideo(payload.subspan(headerSize));
}

void RtpToPsConverter::takeMpeg4(Payload payload)
{
    constexpr u32 vop = 0xB6;
    constexpr u32 leastVol = 13;
    // Once the frame has begun, its other packets are passed on unread.
    if (!needsVideoPts_) {
        if (hasKeyVop_)
            writePlainVideo(payload);
        return;
    }
    bool hasVol = false;
    frameKind_ = KIND_I;
    // The bound keeps payload[i + 4], the byte behind a start code, within the packet.
    for (size_t i = 0; i + 4 < payload.size(); i++) {
        if (payload[i] || payload[i + 1] || payload[i + 2] != 1)
            continue;
        const u32 code = payload[i + 3];
        if (code == vop) {
            // The top two bits are the coding type: 0x50 gives 1, a P picture.
            const u32 type = payload[i + 4] >> 6;
            frameKind_ = type == 0 ? KIND_I : type == 1 ? KIND_P : KIND_B;
            hasKeyVop_ |= type == 0;
            break;
        }
        if (code >= 0x20 && code <= 0x2F && payload.size() - i > leastVol) {
            const Payload vol = payload.subspan(i + 4);
            SEEK_VIDEO_INFO_EX info = {};
            hasVol = true;
            if (zor_seek_video_info_m4v(vol.data(), static_cast<u32>(vol.size()), &info))
                useVideoInfo(info);
        }
    }
    if (!hasKeyVop_)
        return;
    beginFrame(frameKind_ == KIND_I);
    // A key frame without its own VOL gets the stored one, stamped with the clock reference like
    // the H.264 sets.
    if (frameKind_ == KIND_I && !hasVol && vol_.length) {
        const u32 pts = std::exchange(pts_, scr_);
        writeVideo({.data = vol_.data(), .kind = KIND_I});
        pts_ = pts;
    }
    writePlainVideo(payload);
}

void RtpToPsConverter::takeMpeg2(Payload payload)
{
    enum StartCode : u32 { picture = 0, sequence = 0xB3, group = 0xB8 };
    if (needsVideoPts_) {
        const u32 code = payload.size() > 3 ? payload[3] : ~0U;
        const bool isKey = code == sequence || code == group ||
                           (code == picture && payload.size() > 5 && (payload[5] & 0x3F) >> 3 == 1);
        frameKind_ = isKey ? KIND_I : KIND_B;
        beginFrame(isKey);
    }
    writePlainVideo(payload);
}

void RtpToPsConverter::takeOtherVideo(Payload payload)
{
    constexpr u32 privateVideo = 0xB0;
    bool isKey = false;
    // Types other than this private one count as P, so they get a pack header but no map. In the
    // private one the first byte tells the kind, 3 to 5 for I, P and B; a packet without that mark
    // keeps the former kind.
    if (videoType() != privateVideo) {
        frameKind_ = KIND_P;
    } else if (payload.size() > 1 && payload[1] == 0x10 && payload[0] >= 3 && payload[0] <= 5) {
        constexpr Kind kinds[] = {KIND_I, KIND_P, KIND_B};
        frameKind_ = kinds[payload[0] - 3];
        isKey = frameKind_ == KIND_I;
    }
    beginFrame(isKey);
    writePlainVideo(payload);
}

} // namespace dsp
