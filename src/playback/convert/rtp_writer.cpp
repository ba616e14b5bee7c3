// What the converter writes: RTP packets of whole words, each behind the prefix of the host's
// pools.
#include <algorithm>
#include <utility>

#include "pack/byte_reader.h"
#include "pack/byte_writer.h"
#include "pack/payload_types.h"
#include "pack/start_code.h"
#include "picture/jpeg_segments.h"
#include "playback/convert/ps_to_rtp_converter.h"
#include "playback/jpeg_tables.h"

namespace dsp {
namespace {

// Counts towards the output size and the length in the prefix itself, but not towards the mtu.
constexpr u32 prefixSize = 4;
constexpr u32 rtpHeaderSize = 12;

/** The quality whose luminance table this is; 0 for none. */
u32 JPEG_quality_calculate(std::span<const u8, jpegTableSize> table)
{
    constexpr u32 clearest = 52; // the largest value tells most, until it is at its limit
    constexpr u32 smallest = 5;
    // At 255 the entry no longer tells low qualities apart, so a smaller one is compared and only
    // qualities from 20 down are tried. If that one is at 255 too, 1 is the answer.
    const bool isAtLimit = table[clearest] == 255;
    const u32 index = isAtLimit ? smallest : clearest;
    if (isAtLimit && table[index] == 255)
        return 1;
    for (u32 quality = isAtLimit ? 20 : 100; quality > 0; quality--)
        if (scaleJpegValue(jpegBaseTables[index], quality) == table[index])
            return quality;
    return 0;
}

} // namespace

// Writes one packet behind those already in the output. Without an output or enough room it
// returns false before anything changes, so no sequence number is lost; the callers then give up
// the rest of their unit.
bool PsToRtpConverter::send(u32 payloadType, bool hasMarker, Payload header, Payload data)
{
    const u32 size = rtpHeaderSize + static_cast<u32>(header.size() + data.size());
    // Fills the packet up to whole words: 12 + 1401 bytes are 1413, so 3 are added, two zeros and
    // a last byte 3 that tells the receiver how many to remove.
    const u32 padding = (4 - size % 4) % 4;
    if (!param_.output || prefixSize + size + padding > param_.outputSize - written_)
        return false;

    // Sound is compared first, so it wins if both payload types are equal. The stream selects the
    // sequence number, time and SSRC.
    const Stream stream = payloadType == tracks_[AUDIO].payloadType ? AUDIO
                          : payloadType == param_.videoPayloadType  ? VIDEO
                                                                    : PRIVATE;
    const bool hasExtension = payloadType == privatePayload && param_.sendsDescriptors;
    ByteWriter out(param_.output + written_);
    // The upper half is the length including the prefix: 1420 bytes give 03 00 8C 05.
    out.wordLittleEndian(3 | (prefixSize + size + padding) << 16);
    // Version 2, then the flags for a header extension and for padding. The extension itself is
    // not added here: the caller's header has to begin with it.
    out.byte(0x80 | (hasExtension ? 0x10 : 0) | (padding ? 0x20 : 0));
    out.byte(payloadType | (hasMarker ? 0x80 : 0));
    out.half(param_.sequence[stream]++);
    out.word(times_[stream]);
    out.word(param_.ssrc[stream]);
    copyTo(out, header);
    copyTo(out, data);
    if (padding) {
        out.fill(0, padding - 1);
        out.byte(padding);
    }
    written_ += out.length();
    packetCount_++;
    return true;
}

/** Two packets go before the first unit behind a stream map. */
bool PsToRtpConverter::RTP_pack_descriptors()
{
    // The flag is cleared before the packets go, so they are sent once for each time it is set.
    // When nothing is owed the result is true.
    return !std::exchange(owesDescriptors_, false) ||
           (create_basic_stream_info_rtp() && create_codec_info_rtp());
}

bool PsToRtpConverter::create_basic_stream_info_rtp()
{
    constexpr u32 streamInfo = 1;
    u8 descriptors[basicDescriptorSize + streamDescriptorSize + deviceDescriptorSize] = {};
    ByteWriter out(descriptors);
    copyTo(out, copies_.find(DSC_TAG_BASIC));
    // Without a copy the place of the basic descriptor stays zero, as the array was cleared, and
    // the next descriptor keeps its position.
    if (!out.length())
        out.skip(basicDescriptorSize);
    out.skip(fill_stream_descriptor(out.position(), tracks_[VIDEO].type, tracks_[AUDIO].type,
                                    frameCount_));
    copyTo(out, copies_.find(DSC_TAG_DEVICE));
    return sendRecord(streamInfo, {descriptors, out.length()});
}

bool PsToRtpConverter::create_codec_info_rtp()
{
    constexpr u32 codecInfo = 2;
    u8 descriptors[videoDescriptorSize + clipDescriptorSize + audioDescriptorSize];
    ByteWriter out(descriptors);
    // The clip descriptor goes along only with a copied video descriptor.
    if (tracks_[VIDEO].type && !copies_.find(DSC_TAG_VIDEO).empty()) {
        copyTo(out, copies_.find(DSC_TAG_VIDEO));
        copyTo(out, copies_.find(DSC_TAG_CLIP));
    }
    copyTo(out, copies_.find(DSC_TAG_AUDIO));
    return sendRecord(codecInfo, {descriptors, out.length()});
}

/** A packet without payload, whose header extension is the record. */
bool PsToRtpConverter::sendRecord(u32 type, Payload descriptors)
{
    u8 head[4];
    ByteWriter out(head);
    out.half(type);
    // The extension's length counts words without these four bytes, so 40 bytes of descriptors
    // give 10. Their size has to be a multiple of 4.
    out.half(static_cast<u32>(descriptors.size()) / 4);
    return send(privatePayload, true, head, descriptors);
}

/** The unit that has been gathered, in fragments when it is longer than a packet. */
bool PsToRtpConverter::packVideoUnit(bool hasMarker)
{
    const Payload gathered = video_.bytes();
    const u32 startCode = startCodeLength(gathered);
    const NalFormat &nal = (tracks_[VIDEO].type == PACK_STREAM_H265 ? h265Codec : h264Codec).nal;
    // Emptied before the first return, so that the next unit starts anew even if sending fails.
    // The gathered span still covers the bytes.
    video_.length = 0;
    if (!startCode || gathered.size() < startCode + nal.headerSize)
        return true; // its beginning was lost
    const Payload unit = gathered.subspan(startCode);
    const u32 type = param_.videoPayloadType;
    if (!RTP_pack_descriptors())
        return false;
    if (unit.size() <= param_.mtu - rtpHeaderSize)
        return send(type, hasMarker, {}, unit);

    // For H.265 both bytes of the unit header are kept and the fragment header is the third. H.264
    // has one header byte, so the loop overwrites unit[1] with the fragment header.
    u8 header[3] = {nal.withType(unit[0], nal.fragmentType), unit[1]};
    const u32 headerSize = nal.headerSize + 1;
    const u32 room = param_.mtu - rtpHeaderSize - headerSize;
    // First 0x80, then 0, and 0x40 on the last fragment. A unit that gets here fills at least two,
    // so the start flag is never replaced. With an mtu of 1400 an H.264 unit of 3000 bytes loses
    // its header byte and goes as 1386, 1386 and 227.
    u32 part = 0x80;
    for (Payload left = unit.subspan(nal.headerSize); !left.empty(); part = 0) {
        const Payload data = left.first(std::min<size_t>(room, left.size()));
        left = left.subspan(data.size());
        if (left.empty())
            part = 0x40;
        header[nal.headerSize] = static_cast<u8>(part | nal.type(unit[0]));
        if (!send(type, hasMarker && left.empty(), {header, headerSize}, data))
            return false;
    }
    return true;
}

/** RFC 2250. */
bool PsToRtpConverter::RTP_pack_mpeg2_stream(Payload unit)
{
    constexpr u32 headerSize = 4;
    const bool isSequence = unit.size() > 3 && unit[3] == 0xB3;
    const u32 room = param_.mtu - rtpHeaderSize - headerSize;
    if (!RTP_pack_descriptors())
        return false;
    for (size_t done = 0; done < unit.size(); done += room) {
        const Payload data = unit.subspan(done, std::min<size_t>(room, unit.size() - done));
        const bool isLast = done + data.size() == unit.size();
        const u32 marks = (done ? 0 : isSequence ? 0x30 : 0x10) | (isLast ? 8 : 0);
        const u8 header[headerSize] = {0, 0, static_cast<u8>((isSequence ? 1 : 2) | marks),
                                       static_cast<u8>(isSequence ? 0 : 0x0F)};
        if (!send(param_.videoPayloadType, isLast, header, data))
            return false;
    }
    return true;
}

bool PsToRtpConverter::RTP_pack_other_stream(u32 payloadType, Payload unit, bool hasMarker)
{
    if (!RTP_pack_descriptors())
        return false;
    if (payloadType == param_.videoPayloadType && tracks_[VIDEO].type == PACK_STREAM_MJPEG)
        return packJpeg(unit, hasMarker);
    const u32 audio = tracks_[AUDIO].type;
    // MPEG-2 sound gets the header only under the standard payload type; under another one it goes
    // without.
    const bool isMpegAudio =
        payloadType == tracks_[AUDIO].payloadType &&
        (audio == PACK_STREAM_MPEG1_AUDIO ||
         (audio == PACK_STREAM_MPEG2_AUDIO && payloadType == mpegAudioPayload));
    const u32 headerSize = isMpegAudio ? 4 : 0;
    const u32 room = param_.mtu - rtpHeaderSize - headerSize;
    for (size_t done = 0; done < unit.size(); done += room) {
        const Payload data = unit.subspan(done, std::min<size_t>(room, unit.size() - done));
        const bool isLast = done + data.size() == unit.size();
        u8 header[4];
        // Two zero bytes, then the offset of the fragment in the frame: with an mtu of 1400 the
        // second packet has 1384. For other streams headerSize is 0 and these bytes are not sent.
        ByteWriter(header).word(static_cast<u32>(done) & 0xFFFF);
        if (!send(payloadType, hasMarker && isLast, {header, headerSize}, data))
            return false;
    }
    return true;
}

/**
 * RFC 2435: only the coded data travels, and the receiver makes the headers again. With the payload
 * type of films the picture stays whole, as in the device's own streams.
 */
bool PsToRtpConverter::packJpeg(Payload picture, bool hasMarker)
{
    constexpr u32 headerSize = 8;
    const Payload tables = findJpegSegment(picture, jpegTables);
    const Payload frame = findJpegSegment(picture, jpegFrame);
    const Payload scan = findJpegSegment(picture, jpegScan);
    // The table segment needs its id byte and 64 values, the frame segment its precision, height
    // and width. A picture that lacks them is refused.
    if (tables.size() <= jpegTableSize || frame.size() < 5 || scan.empty())
        return false;
    ByteReader in(frame.subspan(1));
    const u32 height = in.half();
    const u32 width = in.half();
    const bool isWhole = param_.videoPayloadType != jpegPayload;
    const u32 quality =
        isWhole ? 40 : JPEG_quality_calculate(tables.subspan(1).first<jpegTableSize>());

    // The coded data begins right behind the scan header. The subtraction works because the
    // segment is a view into the picture.
    const Payload coded =
        isWhole ? picture
                : picture.subspan(static_cast<size_t>(scan.data() + scan.size() - picture.data()));
    const u32 room = param_.mtu - rtpHeaderSize - headerSize;
    for (size_t done = 0; done < coded.size(); done += room) {
        const Payload data = coded.subspan(done, std::min<size_t>(room, coded.size() - done));
        u8 header[headerSize];
        ByteWriter out(header);
        // The offset fills the lower three bytes and leaves the first one 0, so it has to stay
        // below 16 MiB.
        out.word(static_cast<u32>(done));
        out.byte(1);
        out.byte(quality);
        // Counted in blocks of 8 pixels, so 1920 becomes 240; takeMjpeg multiplies it back.
        out.byte(width / 8);
        out.byte(height / 8);
        if (!send(param_.videoPayloadType, hasMarker && done + data.size() == coded.size(), header,
                  data))
            return false;
    }
    return true;
}

/** Each packet tells its number and how many there are; a record in one packet has count 0. */
bool PsToRtpConverter::RTP_pack_temperature_stream(Payload record, u8 a, u8 b, bool hasMarker)
{
    constexpr u32 headerSize = 12;
    const u32 room = param_.mtu - rtpHeaderSize - headerSize;
    // Rounds up: with an mtu of 1400 there is room for 1376 bytes, and a record of 3000 needs 3
    // packets.
    const u32 count =
        record.size() > room ? static_cast<u32>((record.size() + room - 1) / room) : 0;
    if (!RTP_pack_descriptors())
        return false;
    u32 index = 0;
    for (size_t done = 0; done < record.size(); done += room, index++) {
        const Payload data = record.subspan(done, std::min<size_t>(room, record.size() - done));
        const bool isLast = done + data.size() == record.size();
        const i32 words = isLast ? (static_cast<i32>(data.size()) - 20) / 4
                                 : static_cast<i32>(param_.mtu - 20) / 4;
        u8 header[headerSize];
        ByteWriter out(header);
        out.half(0x0101);
        out.half(static_cast<u32>(words));
        out.byte(a);
        out.byte(b);
        out.byte(1);
        out.byte(count);
        out.byte(index);
        // Fills the nine bytes before it up to the twelve of headerSize.
        out.fill(0xFF, 3);
        if (!send(privatePayload, hasMarker && isLast, header, data))
            return false;
    }
    return true;
}

} // namespace dsp
