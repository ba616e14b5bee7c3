// RTP payload of JPEG pictures (RFC 2435): the packets carry no picture headers, so they are
// rebuilt before the first piece.
#include <algorithm>
#include <cstring>

#include "pack/byte_reader.h"
#include "pack/byte_writer.h"
#include "pack/rtp_payload.h"
#include "playback/demux/rtp_demuxer.h"
#include "playback/jpeg_tables.h"

namespace dsp {
namespace {

constexpr u32 largestHeader = 1024;
constexpr u8 newTablesAlways = 255; // this quality's tables are never kept

} // namespace

/** False when they do not fit: a sender may put anything into its tables. */
bool RtpDemuxer::writeJpegHeader(ByteWriter &out, const JpegFrame &frame,
                                 std::span<const u8> tables)
{
    constexpr u8 jfif[] = {'J', 'F', 'I', 'F', 0, 1, 1, 0, 0, 1, 0, 1, 0, 0};
    constexpr u32 fixedSize = 2 + 18 + 6 + 19 + 31 + 181 + 31 + 181 + 8 + 14; // without tables
    constexpr u32 tableHeadSize = 5;
    const u32 tableCount = tables.size() > jpegTableSize ? 2 : 1;
    if (fixedSize + tableCount * tableHeadSize + tables.size() > largestHeader)
        return false;

    out.half(0xFFD8);
    beginJpegSegment(out, 0xFFE0, sizeof(jfif));
    out.copy(jfif, sizeof(jfif));
    if (frame.restartInterval) {
        beginJpegSegment(out, 0xFFDD, 2);
        out.half(frame.restartInterval);
    }
    const size_t firstSize = tables.size() / tableCount;
    const std::span<const u8> parts[] = {tables.first(firstSize), tables.subspan(firstSize)};
    for (u32 i = 0; i < tableCount; i++) {
        beginJpegSegment(out, 0xFFDB, 1 + parts[i].size());
        out.byte(i);
        out.copy(parts[i].data(), static_cast<u32>(parts[i].size()));
    }

    beginJpegSegment(out, 0xFFC0, 15);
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

    writeHuffmanTables(out);
    constexpr u8 scan[] = {3, 1, 0x00, 2, 0x11, 3, 0x11, 0, 63, 0};
    beginJpegSegment(out, 0xFFDA, sizeof(scan));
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

    u8 scaled[2 * jpegTableSize];
    std::span<const u8> tables = scaled;
    if (!hasOwnTables)
        scaleJpegTables(std::min(frame.quality, 99U), scaled);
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
