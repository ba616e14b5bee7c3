// Reads the private descriptors: tag, length of the rest, fields. There are three readers, for RTP,
// for MPEG-2 streams and for hosts. They differ in what they make of the maker's descriptors.
#include "playback/demux/stream_info.h"

#include "dsp/descriptors.h"
#include "pack/byte_reader.h"
#include "pack/descriptor.h"

namespace dsp {
namespace {

// Walks a list of descriptors and copies their bit fields into structures of the caller. readArea
// does the walking and checks the bounds, while a table for each kind of caller maps tags to the
// functions that read the fields. Descriptors act on each other through the filled structure: the
// video fields are judged by company and version, so the basic and device descriptors have to come
// before them. Readers mostly skip what is too short by answering true, and answer false to stop
// the walk. readMfiTrailer stands apart and decodes one short trailer.
constexpr u32 headSize = 2; // tag and length

/** Lengths of whole descriptors, as their second byte counts them. */
constexpr u32 wholeBasic = basicDescriptorSize - headSize;
constexpr u32 wholeVideo = videoDescriptorSize - headSize;
constexpr u32 wholeAudio = audioDescriptorSize - headSize;
constexpr u32 wholeClip = clipDescriptorSize - headSize;
constexpr u32 wholeEncrypt = encryptDescriptorSize - headSize;

/** What the descriptors of an area fill. */
struct StreamTarget {
    // Must not be null. The other two may be: a whole descriptor that needs a missing one ends the
    // area.
    DSC_STREAM_INFO *stream;
    DSC_VIDEO_INFO *video;
    DSC_AUDIO_INFO *audio;
};

/** Reads the fields behind tag and length; false ends the area. */
template <typename Target>
using ReadDescriptor = bool (*)(ByteReader in, u32 length, const Target &target);

template <typename Target>
struct DescriptorRow {
    u32 tag;
    // Gets the reader by value, so each call starts at the first field, however much another has
    // read.
    ReadDescriptor<Target> read;
};

/** Answers the offset reached; a descriptor that leaves the area is not read. */
template <typename Target>
u32 readArea(std::span<const u8> area, std::span<const DescriptorRow<Target>> rows,
             const Target &target)
{
    u32 offset = 0;
    // In an area of 10 bytes, a first descriptor of length 4 moves the offset to 6. If the next
    // one claims length 3, it would end at 11, so the walk stops and answers 6.
    while (offset + headSize <= area.size()) {
        const u32 length = area[offset + 1];
        if (offset + headSize + length > area.size())
            break;
        const ByteReader fields(area.subspan(offset + headSize, length));
        // A tag without a row is stepped over. When a reader answers false, the offset is that of
        // its own descriptor, not the one behind it.
        for (const DescriptorRow<Target> &row : rows)
            if (row.tag == area[offset] && !row.read(fields, length, target))
                return offset;
        // Moves by at least two bytes, so a length of 0 cannot stall the loop.
        offset += headSize + length;
    }
    return offset;
}

/** The seven fields of a moment, which both kinds of records have. */
template <typename Record>
void readTime(ByteReader &in, Record &record)
{
    // Takes one byte and 37 bits. The three bits left of the last byte are for the caller to read
    // or skip.
    record.year = 2000 + in.byte();
    record.month = in.bits(4);
    record.day = in.bits(5);
    record.hour = in.bits(5);
    record.minute = in.bits(6);
    record.second = in.bits(6);
    in.bits(1);
    record.millisecond = in.bits(10);
}

template <typename Record>
void readClip(ByteReader &in, Record &record)
{
    // Takes eight bytes in all; the marker bit has to be skipped to keep clipY in its place.
    record.clipX = in.half();
    in.bits(1); // marker
    record.clipY = in.bits(15);
    record.clipWidth = in.half();
    record.clipHeight = in.half();
}

// Expects the reader behind the first two numbers and stream.version already set, since the marker
// depends on it.
void readFullBasic(ByteReader &in, DSC_STREAM_INFO &stream)
{
    readTime(in, stream);
    in.bits(3);
    // Cleared here and set by the encrypt descriptor, so that one has to come later in the area to
    // count.
    stream.encryptType = 0;
    stream.system = in.byte();
    const bool isWest = in.bits(1);
    const i32 hours = static_cast<i32>(in.bits(4));
    // Whole hours and quarters become minutes: west with 5 hours and 2 quarters gives -330.
    const i32 minutes = 60 * hours + 15 * static_cast<i32>(in.bits(3));
    stream.timeZone = isWest ? -minutes : minutes;
    // Versions up to formatVersionAttrK give -1 whatever the system is; later ones give 1 or 0.
    stream.marker = stream.version <= formatVersionAttrK ? -1 : stream.system == 132;
    stream.present |= DSC_SEEN;
}

// Here the first number goes to system and not to company, which for RTP comes from the device
// descriptor. A short descriptor of at least four bytes still gives the two numbers; a whole one
// then replaces system with its own byte.
bool rtp_parse_zor_basic_descriptor(ByteReader in, u32 length, const StreamTarget &target)
{
    if (length < 4)
        return true;
    target.stream->system = in.half();
    target.stream->version = in.half();
    if (length >= wholeBasic)
        readFullBasic(in, *target.stream);
    return true;
}

// Unlike the RTP reader, this one takes company from the first number and uses nothing of a short
// descriptor.
bool mpeg2_parse_zor_basic_descriptor(ByteReader in, u32 length, const StreamTarget &target)
{
    if (length < wholeBasic)
        return true;
    target.stream->company = in.half();
    target.stream->version = in.half();
    readFullBasic(in, *target.stream);
    return true;
}

bool mpeg2_parse_zor_device_descriptor(ByteReader in, u32, const StreamTarget &target)
{
    if (in.half() == packCompanyCode)
        target.stream->present |= DSC_SEEN;
    return true;
}

bool rtp_parse_zor_device_descriptor(ByteReader in, u32 length, const StreamTarget &target)
{
    // Reads through a copy, so that the shared reader below finds the company code again at the
    // start.
    if (length >= 2)
        target.stream->company = ByteReader(in).half();
    return mpeg2_parse_zor_device_descriptor(in, length, target);
}

float frameRateOf(u32 ticks)
{
    // The ticks are those of a 90 kHz clock for one frame: 3600 gives 25 frames a second and 1350
    // about 66.7. Values outside the range, 0 among them, give 25, so there is no division by
    // zero.
    const bool isKnown = (ticks >= 1350 && ticks <= 1530000) || ticks == 0x7FFFFE ||
                         ticks == 0x7FFFFF; // one picture only
    return isKnown ? 90000.0F / static_cast<float>(ticks) : 25.0F;
}

void setFlag(u32 &flags, u32 bit, bool isSet)
{
    // Clears the bit first, so that an earlier descriptor's value does not remain; the other bits
    // are kept.
    flags = (flags & ~(1U << bit)) | u32{isSet} << bit;
}

// Relies on company and version from descriptors read before it.
bool parse_zor_video_descriptor(ByteReader in, u32 length, const StreamTarget &target)
{
    if (length < wholeVideo)
        return true;
    if (!target.video)
        return false;
    DSC_STREAM_INFO &stream = *target.stream;
    DSC_VIDEO_INFO &video = *target.video;
    video.word0 = -1;
    in.skip(4); // its number and date
    video.width = in.half();
    video.height = in.half();
    video.isInterlaced = in.bits(1);
    video.delay = in.bits(2);
    const u32 attributeC = in.bits(1);
    const u32 attributeD = in.bits(1);
    // Bits that are not used must still be read, or all later fields would shift.
    in.bits(3);
    video.word5 = in.bits(3);
    in.bits(3);
    const u32 attributeJ = in.bits(2);
    const u32 attributeK = in.bits(2);
    in.bits(6);
    const float frameRate = frameRateOf(in.bits(23));

    // The attributes count only for streams with packCompanyCode and a version above 1. For others
    // all five flags are cleared.
    const bool isOwn = stream.company == packCompanyCode && stream.version > 1;
    const bool isRecent = isOwn && stream.version > formatVersion;
    const bool keepsHigherRate = isOwn && attributeJ == 1;
    // Inverted: the flag is set when the bit in the stream is 0.
    setFlag(stream.videoFlags, 0, isOwn && !attributeC);
    setFlag(stream.videoFlags, 1, keepsHigherRate);
    setFlag(stream.videoFlags, 2, isOwn && attributeD);
    setFlag(stream.videoFlags, 3, isRecent && attributeK == 1);
    setFlag(stream.videoFlags, 4, isRecent && attributeK == 2);
    // With attributeJ at 1 the rate can only rise: 50 from before stays when 25 comes. Otherwise
    // the new rate replaces the old one.
    if (!keepsHigherRate || video.frameRate <= frameRate)
        video.frameRate = frameRate;
    return true;
}

bool parse_zor_audio_descriptor(ByteReader in, u32 length, const StreamTarget &target)
{
    if (length < wholeAudio)
        return true;
    if (!target.audio)
        return false;
    DSC_AUDIO_INFO &audio = *target.audio;
    in.skip(2);
    const bool hasModes = in.bits(7) == 1;
    // A single bit: 0 is one channel, 1 is two.
    audio.channels = in.bits(1) + 1;
    // Not in the descriptor, but fixed.
    audio.bitsPerSample = 16;
    audio.sampleRate = in.bits(22);
    in.bits(2);
    audio.bitRate = in.bits(22);
    audio.modes[0] = hasModes;
    // The two bits are read only when hasModes is set. Leaving them unread shifts nothing, as they
    // are the last field used.
    audio.modes[1] = hasModes && in.bits(2) == 1;
    return true;
}

bool parse_zor_video_clip_descriptor(ByteReader in, u32 length, const StreamTarget &target)
{
    if (length < wholeClip)
        return true;
    if (!target.video)
        return false;
    target.video->flags |= DSC_HAS_CLIP;
    readClip(in, *target.video);
    return true;
}

u32 encryptTypeOf(u32 group, u32 b, u32 cipher, u32 e)
{
    const u32 base = group == 3 ? 16 : 0;
    // Must come before the general case, which would also accept cipher 2. Group 3, b 1, cipher 2
    // and e 3 give 19, but with e 0 they give 18. Cipher 3 without this match gives 0, even in
    // group 3.
    if (e == 3 && b == 1 && (cipher == 2 || cipher == 3))
        return base + 3;
    return cipher == 1 || cipher == 2 ? base + cipher : 0;
}

bool parse_zor_encrypt_descriptor(ByteReader in, u32 length, const StreamTarget &target)
{
    if (length < wholeEncrypt)
        return true;
    in.skip(2);
    const u32 group = in.bits(4);
    const u32 b = in.bits(4);
    const u32 cipher = in.bits(4);
    target.stream->encryptType = encryptTypeOf(group, b, cipher, in.bits(4));
    return true;
}

bool ZORDSC_parse_zor_basic_descriptor(ByteReader in, u32, DSC_INFO *const &info)
{
    const u32 company = in.half();
    const u32 version = in.half();
    info->valid = company == packCompanyCode && version <= formatVersion;
    // Ends the area, so a host gets nothing from the descriptors behind a basic one of another
    // company or a newer version.
    if (!info->valid)
        return false;
    readTime(in, *info);
    // These are the three bits that readTime leaves over; readFullBasic skips them.
    info->encryptType = in.bits(3);
    return true;
}

bool ZORDSC_parse_zor_device_descriptor(ByteReader in, u32 length, DSC_INFO *const &info)
{
    // The copy needs the whole id behind the company code, hence the test of the length.
    if (in.half() == packCompanyCode && length >= 2 + sizeof(info->deviceId))
        memcpy(info->deviceId, in.rest().data(), sizeof(info->deviceId));
    return true;
}

bool ZORDSC_parse_zor_video_descriptor(ByteReader in, u32, DSC_INFO *const &info)
{
    info->videoId = in.half();
    info->videoYear = 2000 + in.bits(7);
    info->videoMonth = in.bits(4);
    info->videoDay = in.bits(5);
    info->width = in.half();
    info->height = in.half();
    info->videoAttrA = in.bits(1);
    info->videoAttrB = in.bits(2);
    // The place of attributeC in parse_zor_video_descriptor.
    in.bits(1);
    info->videoAttrD = in.bits(1);
    info->videoAttrE = in.bits(3);
    info->videoAttrG = in.bits(3);
    info->videoAttrH = in.bits(1);
    in.bits(12);
    // Hosts get the raw ticks, without the range check and conversion of frameRateOf.
    info->frameTicks = in.bits(23);
    info->videoAttrF = in.bits(1);
    return true;
}

bool ZORDSC_parse_zor_audio_descriptor(ByteReader in, u32, DSC_INFO *const &info)
{
    info->audioId = in.half();
    in.bits(7);
    // The raw bit from which parse_zor_audio_descriptor makes the number of channels.
    info->audioAttr = in.bits(1);
    info->sampleRate = in.bits(22);
    in.bits(2);
    info->bitRate = in.bits(22);
    return true;
}

bool ZORDSC_parse_zor_video_clip_descriptor(ByteReader in, u32, DSC_INFO *const &info)
{
    info->hasClip = 1;
    readClip(in, *info);
    return true;
}

bool ZORDSC_parse_zor_stream_descriptor(ByteReader in, u32, DSC_INFO *const &info)
{
    // A kind or audio type of 0 keeps what info held before. The frame number does not last in
    // this way: without a kind it becomes 0.
    const u32 kind = in.byte();
    const u32 audioType = in.byte();
    if (kind)
        info->streamKind = kind;
    info->frameNumber = kind ? in.word() : 0;
    if (audioType)
        info->audioStreamType = audioType;
    return true;
}

constexpr DescriptorRow<StreamTarget> rtpRows[] = {
    {DSC_TAG_BASIC, rtp_parse_zor_basic_descriptor},
    {DSC_TAG_DEVICE, rtp_parse_zor_device_descriptor},
    {DSC_TAG_VIDEO, parse_zor_video_descriptor},
    {DSC_TAG_AUDIO, parse_zor_audio_descriptor},
    {DSC_TAG_CLIP, parse_zor_video_clip_descriptor},
    {DSC_TAG_ENCRYPT, parse_zor_encrypt_descriptor},
};

// Differs from rtpRows only in the readers of the basic and device descriptors.
constexpr DescriptorRow<StreamTarget> mpeg2Rows[] = {
    {DSC_TAG_BASIC, mpeg2_parse_zor_basic_descriptor},
    {DSC_TAG_DEVICE, mpeg2_parse_zor_device_descriptor},
    {DSC_TAG_VIDEO, parse_zor_video_descriptor},
    {DSC_TAG_AUDIO, parse_zor_audio_descriptor},
    {DSC_TAG_CLIP, parse_zor_video_clip_descriptor},
    {DSC_TAG_ENCRYPT, parse_zor_encrypt_descriptor},
};

// There is no row for the encrypt descriptor, as hosts get the type from the basic one.
constexpr DescriptorRow<DSC_INFO *> hostRows[] = {
    {DSC_TAG_STREAM, ZORDSC_parse_zor_stream_descriptor}, // first: can be left out
    {DSC_TAG_BASIC, ZORDSC_parse_zor_basic_descriptor},
    {DSC_TAG_DEVICE, ZORDSC_parse_zor_device_descriptor},
    {DSC_TAG_VIDEO, ZORDSC_parse_zor_video_descriptor},
    {DSC_TAG_AUDIO, ZORDSC_parse_zor_audio_descriptor},
    {DSC_TAG_CLIP, ZORDSC_parse_zor_video_clip_descriptor},
};

} // namespace

MFI_INFO readMfiTrailer(std::span<const u8> trailer)
{
    ByteReader in(trailer);
    // The bits behind the first byte must be 01, or the trailer counts as absent.
    if (in.byte() != 0xFF || in.bits(2) != 1)
        return {};
    // Braces evaluate their values from left to right, so the fields must stay in the order of the
    // bits.
    MFI_INFO info = {.present = 1,
                     .fieldA = in.bits(2),
                     .flagB = in.bits(1),
                     .flagC = in.bits(1),
                     .fieldD = in.bits(2),
                     .index = in.bits(4),
                     .count = in.bits(4)};
    // The index counts from 0: FF 40 13 is index 1 of 3 and is taken, while FF 40 33 is refused. A
    // count of 0 is always refused.
    return info.index < info.count ? info : MFI_INFO{};
}

} // namespace dsp

using namespace dsp;

u32 rtp_parse_descriptor_area(const u8 *area, u32 length, DSC_STREAM_INFO *stream,
                              DSC_VIDEO_INFO *video, DSC_AUDIO_INFO *audio)
{
    return readArea<StreamTarget>({area, length}, rtpRows, {stream, video, audio});
}

u32 mpeg2_parse_descriptor_area(const u8 *area, u32 length, DSC_STREAM_INFO *stream,
                                DSC_VIDEO_INFO *video, DSC_AUDIO_INFO *audio)
{
    return readArea<StreamTarget>({area, length}, mpeg2Rows, {stream, video, audio});
}

u32 ZORDSC_parse_descriptor_area(const u8 *area, u32 length, u32 readsStream, DSC_INFO *info)
{
    const std::span<const DescriptorRow<DSC_INFO *>> rows = hostRows;
    // Without its row the stream descriptor is an unknown tag and is stepped over, so info keeps
    // its stream fields.
    return readArea<DSC_INFO *>({area, length}, rows.subspan(readsStream ? 0 : 1), info);
}
