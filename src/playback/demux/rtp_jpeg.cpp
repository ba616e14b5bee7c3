// RTP payload of JPEG pictures (RFC 2435): the packets carry no picture headers, so they are
// rebuilt before the first piece.
#include <algorithm>
#include <cstring>

#include "pack/byte_reader.h"
#include "pack/byte_writer.h"
#include "pack/rtp_payload.h"
#include "playback/demux/rtp_demuxer.h"

namespace dsp {
namespace {

constexpr u32 tableSize = 64;
constexpr u32 largestHeader = 1024;
constexpr u8 newTablesAlways = 255; // this quality's tables are never kept

/** The tables of RFC 2435 for quality 50, luminance and chrominance, in zig-zag order. */
constexpr u8 baseTables[2 * tableSize] = {
    16,  11,  12,  14, 12,  10,  16, 14,  13, 14, 18, 17, 16,  19,  24,  40, 26, 24,  22,
    22,  24,  49,  35, 37,  29,  40, 58,  51, 61, 60, 57, 51,  56,  55,  64, 72, 92,  78,
    64,  68,  87,  69, 55,  56,  80, 109, 81, 87, 95, 98, 103, 104, 103, 62, 77, 113, 121,
    112, 100, 120, 92, 101, 103, 99, 17,  18, 18, 24, 21, 24,  47,  26,  26, 47, 99,  66,
    56,  66,  99,  99, 99,  99,  99, 99,  99, 99, 99, 99, 99,  99,  99,  99, 99, 99,  99,
    99,  99,  99,  99, 99,  99,  99, 99,  99, 99, 99, 99, 99,  99,  99,  99, 99, 99,  99,
    99,  99,  99,  99, 99,  99,  99, 99,  99, 99, 99, 99, 99,  99};

/** The Huffman tables of ITU-T T.81, K.3: how many codes of each length, then their values. */
constexpr u8 luminanceDc[] = {0, 1, 5, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0,  0,
                              0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
constexpr u8 chrominanceDc[] = {0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0,  0,
                                0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
constexpr u8 luminanceAc[] = {
    0x00, 0x02, 0x01, 0x03, 0x03, 0x02, 0x04, 0x03, 0x05, 0x05, 0x04, 0x04, 0x00, 0x00, 0x01,
    0x7D, 0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13, 0x51,
    0x61, 0x07, 0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42, 0xB1, 0xC1, 0x15,
    0x52, 0xD1, 0xF0, 0x24, 0x33, 0x62, 0x72, 0x82, 0x09, 0x0A, 0x16, 0x17, 0x18, 0x19, 0x1A,
    0x25, 0x26, 0x27, 0x28, 0x29, 0x2A, 0x34, 0x35, 0x36, 0x37, 0x38, 0x39, 0x3A, 0x43, 0x44,
    0x45, 0x46, 0x47, 0x48, 0x49, 0x4A, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58, 0x59, 0x5A, 0x63,
    0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x6A, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79, 0x7A,
    0x83, 0x84, 0x85, 0x86, 0x87, 0x88, 0x89, 0x8A, 0x92, 0x93, 0x94, 0x95, 0x96, 0x97, 0x98,
    0x99, 0x9A, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8, 0xA9, 0xAA, 0xB2, 0xB3, 0xB4, 0xB5,
    0xB6, 0xB7, 0xB8, 0xB9, 0xBA, 0xC2, 0xC3, 0xC4, 0xC5, 0xC6, 0xC7, 0xC8, 0xC9, 0xCA, 0xD2,
    0xD3, 0xD4, 0xD5, 0xD6, 0xD7, 0xD8, 0xD9, 0xDA, 0xE1, 0xE2, 0xE3, 0xE4, 0xE5, 0xE6, 0xE7,
    0xE8, 0xE9, 0xEA, 0xF1, 0xF2, 0xF3, 0xF4, 0xF5, 0xF6, 0xF7, 0xF8, 0xF9, 0xFA};
constexpr u8 chrominanceAc[] = {
    0x00, 0x02, 0x01, 0x02, 0x04, 0x04, 0x03, 0x04, 0x07, 0x05, 0x04, 0x04, 0x00, 0x01, 0x02,
    0x77, 0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12, 0x41, 0x51, 0x07,
    0x61, 0x71, 0x13, 0x22, 0x32, 0x81, 0x08, 0x14, 0x42, 0x91, 0xA1, 0xB1, 0xC1, 0x09, 0x23,
    0x33, 0x52, 0xF0, 0x15, 0x62, 0x72, 0xD1, 0x0A, 0x16, 0x24, 0x34, 0xE1, 0x25, 0xF1, 0x17,
    0x18, 0x19, 0x1A, 0x26, 0x27, 0x28, 0x29, 0x2A, 0x35, 0x36, 0x37, 0x38, 0x39, 0x3A, 0x43,
    0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x4A, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58, 0x59, 0x5A,
    0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x6A, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79,
    0x7A, 0x82, 0x83, 0x84, 0x85, 0x86, 0x87, 0x88, 0x89, 0x8A, 0x92, 0x93, 0x94, 0x95, 0x96,
    0x97, 0x98, 0x99, 0x9A, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8, 0xA9, 0xAA, 0xB2, 0xB3,
    0xB4, 0xB5, 0xB6, 0xB7, 0xB8, 0xB9, 0xBA, 0xC2, 0xC3, 0xC4, 0xC5, 0xC6, 0xC7, 0xC8, 0xC9,
    0xCA, 0xD2, 0xD3, 0xD4, 0xD5, 0xD6, 0xD7, 0xD8, 0xD9, 0xDA, 0xE2, 0xE3, 0xE4, 0xE5, 0xE6,
    0xE7, 0xE8, 0xE9, 0xEA, 0xF2, 0xF3, 0xF4, 0xF5, 0xF6, 0xF7, 0xF8, 0xF9, 0xFA};

struct HuffmanTable {
    u8 id; // class and number
    std::span<const u8> codes;
};
constexpr HuffmanTable huffmanTables[] = {
    {0x00, luminanceDc}, {0x10, luminanceAc}, {0x01, chrominanceDc}, {0x11, chrominanceAc}};

void scaleTables(u32 quality, std::span<u8, 2 * tableSize> tables)
{
    const u32 used = std::min(quality, 99U);
    const u32 scale = used == 0 ? 5000 : used < 50 ? 5000 / used : 200 - 2 * used;
    std::transform(std::begin(baseTables), std::end(baseTables), tables.begin(), [scale](u32 base) {
        return static_cast<u8>(std::clamp((scale * base + 50) / 100, 1U, 255U));
    });
}

/** A segment's marker and length, which counts itself but not the marker. */
void beginSegment(ByteWriter &out, u32 marker, size_t dataSize)
{
    out.half(marker);
    out.half(static_cast<u32>(dataSize) + 2);
}

} // namespace

/** False when they do not fit: a sender may put anything into its tables. */
bool RtpDemuxer::writeJpegHeader(ByteWriter &out, const JpegFrame &frame,
                                 std::span<const u8> tables)
{
    constexpr u8 jfif[] = {'J', 'F', 'I', 'F', 0, 1, 1, 0, 0, 1, 0, 1, 0, 0};
    constexpr u32 fixedSize = 2 + 18 + 6 + 19 + 31 + 181 + 31 + 181 + 8 + 14; // without tables
    constexpr u32 tableHeadSize = 5;
    const u32 tableCount = tables.size() > tableSize ? 2 : 1;
    if (fixedSize + tableCount * tableHeadSize + tables.size() > largestHeader)
        return false;

    out.half(0xFFD8);
    beginSegment(out, 0xFFE0, sizeof(jfif));
    out.copy(jfif, sizeof(jfif));
    if (frame.restartInterval) {
        beginSegment(out, 0xFFDD, 2);
        out.half(frame.restartInterval);
    }
    const size_t firstSize = tables.size() / tableCount;
    const std::span<const u8> parts[] = {tables.first(firstSize), tables.subspan(firstSize)};
    for (u32 i = 0; i < tableCount; i++) {
        beginSegment(out, 0xFFDB, 1 + parts[i].size());
        out.byte(i);
        out.copy(parts[i].data(), static_cast<u32>(parts[i].size()));
    }

    beginSegment(out, 0xFFC0, 15);
    out.byte(8);
    out.half(frame.height);
    out.half(frame.width);
    out.byte(3);
    const u32 chrominanceTable = tableCount - 1;
    out.byte(1);
    out.byte(frame.type % 2 ? 0x22 : 0x21); // 4:2:0 or 4:2:2
    out.byte(0);
    for (u32 component = 2; component <= 3; component++) {
        out.byte(component);
        out.byte(0x11);
        out.byte(chrominanceTable);
    }

    for (const HuffmanTable &table : huffmanTables) {
        beginSegment(out, 0xFFC4, 1 + table.codes.size());
        out.byte(table.id);
        out.copy(table.codes.data(), static_cast<u32>(table.codes.size()));
    }
    constexpr u8 scan[] = {3, 1, 0x00, 2, 0x11, 3, 0x11, 0, 63, 0};
    beginSegment(out, 0xFFDA, sizeof(scan));
    out.copy(scan, sizeof(scan));
    return true;
}

/** Tables that travel with the picture, or those of an earlier one of the same quality. */
bool RtpDemuxer::findJpegTables(ByteReader &in, u32 quality, std::span<const u8> &tables)
{
    JpegTables &kept = jpegTables_[quality - jpegQualityOfTables];
    in.half(); // the precision of each
    const u32 length = in.half();
    if (!in.isWhole())
        return false;
    if (!length) {
        tables = {kept.bytes, kept.length};
        return kept.length != 0;
    }
    tables = in.take(length);
    if (tables.size() < length)
        return false;
    if (quality != newTablesAlways && !kept.length && length <= sizeof(kept.bytes)) {
        kept.length = static_cast<u8>(length);
        memcpy(kept.bytes, tables.data(), length);
    }
    return true;
}

bool RtpDemuxer::takeJpeg(Payload payload)
{
    ByteReader in(payload);
    in.byte();
    const u32 offset = in.bits(24);
    JpegFrame frame = {.type = in.byte(),
                       .quality = in.byte(),
                       .width = 8 * in.byte(),
                       .height = 8 * in.byte(),
                       .restartInterval = 0};
    if (!frame.width || !frame.height) { // too large for its field
        frame.width = track_->info.video.width;
        frame.height = track_->info.video.height;
    }
    if (frame.type >= 64 && frame.type < 128) {
        frame.restartInterval = in.half();
        in.half();
        frame.type -= 64;
    }
    if (!jpeg_ || !in.isWhole())
        return false;
    // The device's own packer may leave a picture its headers.
    const bool hasOwnTables = frame.quality >= jpegQualityOfTables;
    if (offset || (!hasOwnTables && ByteReader(in).half() == 0xFFD8)) {
        output(payload.last(in.rest().size()));
        return true;
    }

    u8 scaled[2 * tableSize];
    std::span<const u8> tables = scaled;
    if (!hasOwnTables)
        scaleTables(frame.quality, scaled);
    else if (!findJpegTables(in, frame.quality, tables))
        return false;

    ByteWriter out(jpeg_);
    if (hasOwnTables && hasDescriptors()) {
        // The device's own packer sends the picture's whole header in place of the tables.
        if (tables.size() > largestHeader)
            return false;
        out.copy(tables.data(), static_cast<u32>(tables.size()));
    } else if (!writeJpegHeader(out, frame, tables)) {
        return false;
    }
    const std::span<const u8> data = in.rest();
    if (out.length() + data.size() > rtpBufferSize)
        return false;
    out.copy(data.data(), static_cast<u32>(data.size()));
    output({jpeg_, out.length()});
    return true;
}

} // namespace dsp
