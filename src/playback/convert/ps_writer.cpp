// What the converter writes: pack headers, stream maps and PES packets of whole words.
#include <utility>

#include "pack/byte_writer.h"
#include "pack/packer.h"
#include "pack/ps_muxer.h"
#include "playback/convert/rtp_to_ps_converter.h"

namespace dsp {
namespace {

// Writes the pieces of a program stream into the output of the current call. writePack(),
// writeMap() and writePes() build headers in small local arrays and pass them to append(), the one
// place where the output grows. When space runs out, append() sets isFull_ and writes no more, and
// process() then discards the whole output. The marks and the frame's number written here are what
// the converter to RTP reads back.
constexpr u32 videoId = 0xE0;
constexpr u32 audioId = 0xC0;
constexpr u32 startCodeSize = 4;

/** A time of 33 bits in three parts, each with a marker behind it. */
void writeTime(ByteWriter &out, u32 halfTicks)
{
    // Doubling 45 kHz to 90 kHz can need 33 bits. 45000 becomes 90000, written as 0, 2 and 24464.
    const u64 ticks = u64{halfTicks} * 2;
    out.bits(3, static_cast<u32>(ticks >> 30));
    out.bits(1, 1);
    out.bits(15, static_cast<u32>(ticks >> 15));
    out.bits(1, 1);
    out.bits(15, static_cast<u32>(ticks));
    out.bits(1, 1);
}

} // namespace

// isFull_ stays set for the rest of the call, so a smaller piece can't land behind a gap.
// outputLen never passes outputSize, which keeps the subtraction from wrapping.
void RtpToPsConverter::append(Payload data)
{
    isFull_ |= data.size() > call_->outputSize - call_->outputLen;
    if (isFull_)
        return;
    std::copy(data.begin(), data.end(), call_->output + call_->outputLen);
    call_->outputLen += static_cast<u32>(data.size());
}

void RtpToPsConverter::writePack()
{
    // The low three bits of 0xFE announce 6 bytes of stuffing: the two 0xFF and the frame's
    // number, which PS_parse_PSH() finds at byte 16.
    constexpr u8 muxRateAndStuffing[] = {0x32, 0x4F, 0x83, 0xFE, 0xFF, 0xFF};
    constexpr u8 systemHeader[] = {0,    0, 1,    0xBB, 0,    0x12, 0x99, 0x27,
                                   0xC1, 4, 0xE1, 0x7F, 0xE0, 0xE0, 0x80, 0xC0,
                                   0xC0, 8, 0xBD, 0xE0, 0x80, 0xBF, 0xE0, 0x80};
    u8 header[20 + sizeof(systemHeader)];
    ByteWriter out(header);
    out.word(0x1BA);
    out.bits(2, 1);
    writeTime(out, scr_);
    out.bits(10, 1); // no fraction
    copyTo(out, muxRateAndStuffing);
    out.word(frameCount_);
    if (frameKind_ == KIND_I)
        copyTo(out, systemHeader);
    append({header, out.length()});
}

void RtpToPsConverter::writeMap()
{
    constexpr u32 crcSize = 4;
    u8 map[160];
    ByteWriter out(map);
    const bool isOwn = !param_.copiesDescriptors;
    // Leaves two bytes free and returns their place, since a length is known only when its content
    // has been written.
    const auto openLength = [&out] {
        out.skip(2);
        return out.position() - 2;
    };

    out.word(0x1BC);
    u8 *mapLength = openLength();
    out.byte(0xE0 | (mapCount_++ & 0x1F));
    out.byte(0xFF);
    u8 *length = openLength();
    if (isOwn)
        out.skip(fill_basic_descriptor(out.position(), call_->time, 7, packCompanyCode, 0,
                                       formatVersion));
    copyTo(out, copies_.find(DSC_TAG_BASIC));
    copyTo(out, copies_.find(DSC_TAG_DEVICE));
    closeLength(length, out);

    u8 *streamsLength = openLength();
    if (param_.streamFlags & PACK_HAS_VIDEO) {
        out.byte(videoType());
        out.byte(videoId);
        length = openLength();
        if (isOwn)
            out.skip(fill_video_descriptor(out.position(), stream_.video));
        copyTo(out, copies_.find(DSC_TAG_VIDEO));
        const Payload clip = copies_.find(DSC_TAG_CLIP);
        copyTo(out, clip);
        // An odd height gets a clip one line lower, 1081 becomes 1080, unless the stream brought a
        // clip of its own. The change stays in stream_.
        if (PACK_VIDEO_INFO &video = stream_.video; clip.empty() && video.uiHeight % 2) {
            video.bClip = 1;
            video.uiClipX = 0;
            video.uiClipY = 0;
            video.uiClipWidth = video.uiWidth;
            video.uiClipHeight = video.uiHeight - 1;
            out.skip(fill_video_clip_descriptor(out.position(), video));
        }
        closeLength(length, out);
    }
    if (param_.streamFlags & PACK_HAS_AUDIO) {
        out.byte(mapAudioType_ = audioType());
        out.byte(audioId);
        length = openLength();
        if (isOwn)
            out.skip(fill_audio_descriptor(out.position(), stream_.audio, 0));
        copyTo(out, copies_.find(DSC_TAG_AUDIO));
        closeLength(length, out);
    }
    if (param_.streamFlags & PACK_HAS_PRIVATE) {
        out.byte(PACK_STREAM_PRIVATE);
        out.byte(PACK_STREAM_PRIVATE);
        out.half(0);
    }
    closeLength(streamsLength, out);
    // Counts what stands behind the field, with the checksum still to come: 60 bytes so far give
    // 58. It has to be in place first, because the checksum covers it.
    putHalf(mapLength, out.length() + crcSize - 6);
    out.wordLittleEndian(PSMUX_mpeg2_crc(map, out.length()));
    append({map, out.length()});
}

/** The stuffing of each header ends with a byte that marks where units and frames begin and end. */
void RtpToPsConverter::writePes(PS_PES_REQ unit)
{
    constexpr u32 fixedSize = 9;
    // Each stream has its own flag, which the first packet written here uses up. It must be set
    // again before the next unit.
    bool &starts = unit.streamId == videoId   ? startsVideo_
                   : unit.streamId == audioId ? startsAudio_
                                              : startsPrivate_;
    for (size_t done = 0; done < unit.data.size() && !isFull_;) {
        const u32 ptsSize = unit.hasPts ? 5 : 0;
        const u32 before =
            static_cast<u32>((unit.hasStartCode ? startCodeSize : 0) + unit.prefix.size());
        const u32 left = static_cast<u32>(unit.data.size() - done);
        // Time, start code and prefix take space from the first packet only. With maxPes 5120, a
        // time and a start code, 10000 bytes are split into 5100 and 4900. The second packet would
        // have 4911 bytes and gets 1 of filling, to end on a whole word.
        const u32 whole = fixedSize + ptsSize + 2 + before + left;
        const bool isLast = whole <= param_.maxPes;
        const u32 filling = isLast && whole != param_.maxPes ? (4 - whole % 4) % 4 : 0;
        const u32 length = isLast ? left : param_.maxPes - fixedSize - ptsSize - 2 - before;

        // Clearing a bit sets a mark: 2 for the start of a unit, 4 for the end of a frame, 1 for
        // the end of a unit.
        u8 flags = 0xFF;
        const bool isStart = std::exchange(starts, false);
        if (isStart)
            flags &= ~2;
        if (isLast && hasMarker_)
            flags &= ~4;
        if (isLast && unit.endsUnit)
            flags &= ~1;

        // Everything but the prefix takes 23 bytes at most, so a prefix may have up to 17.
        u8 header[40];
        ByteWriter out(header);
        const u32 headerData = ptsSize + 2 + filling;
        out.word(0x100 | unit.streamId);
        out.half(3 + headerData + before + length);
        out.byte(0x80 | (stream_.encryptMode & 3) << 4 | (unit.kind ? 8 : 0) | (isStart ? 4 : 0));
        out.byte(unit.hasPts ? 0x80 : 0);
        out.byte(headerData);
        if (unit.hasPts) {
            out.bits(4, 2);
            writeTime(out, unit.pts);
        }
        out.fill(0xFF, 1 + filling);
        out.byte(flags);
        if (unit.hasStartCode)
            out.word(1);
        copyTo(out, unit.prefix);
        append({header, out.length()});

        const u32 at = call_->outputLen;
        append(unit.data.subspan(done, length));
        // Pairs count from the beginning of the unit, as a packet may start in the middle of one.
        // A last byte without a partner stays: A B C becomes B A C.
        if (unit.swapsBytes && !isFull_)
            for (size_t i = 0; i < length; i++)
                if (const size_t other = (done + i) ^ 1; other < unit.data.size())
                    call_->output[at + i] = unit.data[other];
        done += length;
        unit.hasPts = unit.hasStartCode = false;
        unit.prefix = {};
    }
}

} // namespace dsp
