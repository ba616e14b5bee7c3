// Takes program streams apart. The device's own mark in each PES header where units and frames end;
// others are cut where a payload begins with a start code.
#include "playback/convert/ps_to_rtp.h"

#include <algorithm>
#include <new>
#include <utility>

#include "pack/adts.h"
#include "pack/byte_reader.h"
#include "pack/byte_writer.h"
#include "pack/payload_types.h"
#include "pack/start_code.h"
#include "playback/convert/ps_to_rtp_converter.h"

namespace dsp {
namespace {

// Turns windows of a program stream into RTP packets in the caller's output buffer. process()
// resets the output counts and lets parse_PS() walk the window packet by packet. The stream map
// has to come first, because it tells which ids carry picture, sound and private data. H.264 and
// H.265 units grow in video_, while MPEG-2 and JPEG pictures, AAC sections and temperature records
// share other_. A packet cut off by the window's end isn't kept here: `left` tells the caller how
// many bytes to hand in again, with more behind them.
constexpr u32 gatherSize = 0x100000;
constexpr u32 incomplete = 0; // what else a unit can answer is in PsToRtpStatus

enum StartCode : u32 { PACK_HEADER = 0xBA, STREAM_MAP = 0xBC, PRIVATE_1 = 0xBD, PRIVATE_2 = 0xBF };

/** Where 00 00 01 and `id` stand; the size of the data when they don't. */
size_t findCode(std::span<const u8> data, u8 id)
{
    const u8 code[] = {0, 0, 1, id};
    return static_cast<size_t>(std::search(data.begin(), data.end(), code, std::end(code)) -
                               data.begin());
}

bool isAudioType(u32 type)
{
    return type == PACK_STREAM_MPEG1_AUDIO || type == PACK_STREAM_MPEG2_AUDIO ||
           type == PACK_STREAM_AAC || (type >= 0x90 && type <= 0x93) || type == 0x96 ||
           type == 0x98 || type == 0x99;
}

bool isVideoType(u32 type)
{
    constexpr u32 types[] = {1, 2, 0x10, 0x1B, 0x24, 0x80, 0xB0, 0xB1, 0xB2};
    return std::find(std::begin(types), std::end(types), type) != std::end(types);
}

constexpr u32 clockRate = 90000;

/** What time stamps of sound count in a second: its samples, as far as their rate is known. */
u32 audioClockRate(u32 type, std::span<const u8> frame, std::span<const u8> descriptor)
{
    constexpr u32 lowest = 1000;
    u32 rate = adtsSampleRate(frame);
    // The 22 bits of the sample rate begin at byte 5, where readDescriptors() in rtp_to_ps.cpp
    // arrives too, after 2 bytes, a half word and 8 bits.
    if (rate == 0 && !descriptor.empty())
        rate = ByteReader(descriptor.subspan(5)).bits(22);
    // A rate below 1000 counts as unknown, and soundClockRate() is then given 90 kHz instead.
    return soundClockRate(type, rate < lowest ? clockRate : rate);
}

} // namespace

// Both limits of the MTU are multiples of four, so rounding down can't leave the range: 1442
// becomes 1440, 10 becomes 64. Without hasUnitBuffer the data pointers stay null, and gather()
// then refuses everything.
PsToRtpConverter::PsToRtpConverter(const PSTORTP_PARAM &param, u8 *buffers) : param_(param)
{
    constexpr u32 leastMtu = 64;
    constexpr u32 largestMtu = 0xFFF8; // its prefix has 16 bits for the length
    param_.mtu = std::clamp(param.mtu, leastMtu, largestMtu) & ~3U;
    if (param.hasUnitBuffer) {
        video_.data = buffers;
        other_.data = buffers + gatherSize;
    }
}

// Used for the memory's size and again for its check in PSTORTP_Create(), so hasUnitBuffer has to
// be settled before PSTORTP_GetMemSize() is called.
u32 PsToRtpConverter::buffersSize(const PSTORTP_PARAM &param)
{
    return param.hasUnitBuffer ? 2 * gatherSize : 0;
}

void PsToRtpConverter::setOutput(u8 *buffer, u32 size)
{
    param_.output = buffer;
    param_.outputSize = size;
    written_ = 0;
}

// Output begins at the start of the buffer in each call, so the packets must be taken away before
// the next one. The counts are filled in after a failure too, as packets may have been written
// before it.
u32 PsToRtpConverter::process(PSTORTP_PROC_PARAM &call)
{
    constexpr u32 leastInput = 8;
    call.left = written_ = packetCount_ = 0;
    u32 result = PSTORTP_OK;
    if (call.length < leastInput)
        call.left = call.length;
    else
        result = parse_PS({call.input, call.length}, call.left);
    call.output = param_.output;
    call.packetCount = packetCount_;
    call.outputLen = written_;
    return result;
}

// Walks on until something is incomplete, damaged or finds no space. A step that fails leaves
// `length` at 0, so `at` still points to what stopped the walk, and `left` counts from there.
u32 PsToRtpConverter::parse_PS(Payload window, u32 &left)
{
    constexpr u32 partOfCode = 3; // what may be the beginning of a start code
    size_t at = 0;
    if (!hasMap_) {
        const size_t map = findCode(window, STREAM_MAP);
        // Without a map the window is dropped, except for 3 bytes that may be the 00 00 01 of a
        // code cut in two.
        if (map == window.size()) {
            left = partOfCode;
            return PSTORTP_OK;
        }
        constexpr u8 pack[] = {0, 0, 1, PACK_HEADER};
        const auto end = window.begin() + static_cast<std::ptrdiff_t>(map);
        // The last pack header before the map is wanted. When there is none, find_end() returns
        // `end`, and the walk begins at the map itself.
        const auto found = std::find_end(window.begin(), end, pack, std::end(pack));
        at = static_cast<size_t>(found - window.begin());
    }
    // An earlier call found damage and no pack header behind it, so the search goes on in this
    // window.
    if (hasLostSync_) {
        const size_t pack = findCode(window.subspan(at), PACK_HEADER);
        if (at + pack == window.size()) {
            left = partOfCode + 1;
            return PSTORTP_OK;
        }
        at += pack;
        hasLostSync_ = false;
    }

    u32 result = PSTORTP_OK;
    for (u32 length = 0; result == PSTORTP_OK; at += length) {
        length = 0;
        result = PS_parse_PES(window.subspan(at), length);
    }
    left = static_cast<u32>(window.size() - at);
    // What came before damaged data goes out first; the next call passes over the damage.
    if (result == incomplete || (result == PSTORTP_LOST_SYNC && packetCount_))
        return PSTORTP_OK;
    // The unit gathered so far has lost its continuation and is given up.
    video_.length = 0;
    // Out of space: the rest of the window is given up as well, not asked for again.
    if (result != PSTORTP_LOST_SYNC) {
        left = 0;
        return result;
    }
    // Stepping over 3 bytes keeps the search from finding the same bad pack header again, which
    // the caller would then hand in without end.
    const Payload behind = window.subspan(at + std::min<size_t>(partOfCode, left));
    const size_t pack = findCode(behind, PACK_HEADER);
    hasLostSync_ = pack == behind.size();
    left = static_cast<u32>(hasLostSync_ ? std::min<size_t>(partOfCode, behind.size())
                                         : behind.size() - pack);
    return result;
}

/** One header or packet at the beginning of the data. */
u32 PsToRtpConverter::PS_parse_PES(Payload data, u32 &length)
{
    constexpr u32 headSize = 6;
    if (data.size() < headSize)
        return incomplete;
    ByteReader in(data);
    if (in.bits(24) != 1)
        return PSTORTP_LOST_SYNC;
    const u32 id = in.byte();
    if (id == PACK_HEADER)
        return PS_parse_PSH(data, length);

    const u32 size = headSize + in.half();
    if (size > data.size())
        return incomplete;
    const Payload packet = data.first(size);
    u32 result = PSTORTP_OK;
    // Sound is compared before the fixed private ids, so a private id that the map lists for sound
    // goes to sound. A track missing in the map keeps ~0U, which no id byte equals. Packets with
    // other ids are passed over by their length, and so is unwanted sound.
    if (id == STREAM_MAP) {
        PS_parse_PSM(packet);
        owesDescriptors_ = param_.sendsDescriptors;
    } else if (id == tracks_[AUDIO].id) {
        if (param_.sendsAudio)
            result = PS_parse_elementary_PES(AUDIO, packet);
    } else if (id == tracks_[VIDEO].id) {
        result = PS_parse_elementary_PES(VIDEO, packet);
    } else if (id == tracks_[PRIVATE].id || id == PRIVATE_1 || id == PRIVATE_2) {
        result = PS_parse_elementary_PES(PRIVATE, packet);
    }
    if (result == PSTORTP_OK)
        length = size;
    return result;
}

u32 PsToRtpConverter::PS_parse_PSH(Payload data, u32 &length)
{
    constexpr u32 packSize = 14;
    constexpr u32 ownStuffing = 6; // with the frame's number in it
    // 14 bytes and at most 7 of stuffing make 21, so 22 bytes suffice to read the number at 16 to
    // 19 and to step over the header.
    if (data.size() < packSize + 8)
        return incomplete;
    if (data[4] >> 6 != 1 || data[13] >> 3 != 0x1F)
        return PSTORTP_LOST_SYNC;
    // A picture or record still without its end is dropped at the next pack header.
    other_.length = 0;
    const u32 stuffing = data[13] & 7;
    if (stuffing == ownStuffing)
        frameCount_ = ByteReader(data.subspan(16)).word();
    length = packSize + stuffing;
    return PSTORTP_OK;
}

// Replaces what was known of the tracks. When a map lists two streams of a kind, the last one
// counts; sound without a number in the table gets the payload type from the parameters.
void PsToRtpConverter::PS_parse_PSM(Payload map)
{
    constexpr u32 crcSize = 4;
    constexpr u32 olderH265 = 0xB2;
    hasMap_ = true;
    std::fill(std::begin(tracks_), std::end(tracks_), Track());
    ByteReader in(map);
    in.skip(8);
    copies_.read(in.take(in.half()));
    in.half();
    // The last 4 bytes are the checksum and no entry.
    while (in.isWhole() && in.rest().size() > crcSize) {
        const u32 type = in.byte();
        const u32 id = in.byte();
        copies_.read(in.take(in.half()));
        const PayloadType *known = findPayloadType(&PayloadType::streamType, type);
        if (isVideoType(type))
            tracks_[VIDEO] = {id, type == olderH265 ? u32{PACK_STREAM_H265} : type};
        else if (isAudioType(type))
            tracks_[AUDIO] = {id, type, known ? known->number : param_.audioPayloadType};
        else if (type == PACK_STREAM_PRIVATE)
            tracks_[PRIVATE] = {id, type};
    }
}

u32 PsToRtpConverter::PS_parse_elementary_PES(Stream stream, Payload packet)
{
    constexpr u32 headSize = 9;
    if (packet.size() < headSize || !(packet[6] & 0x80) || headSize + packet[8] >= packet.size())
        return PSTORTP_LOST_SYNC;
    const Payload header = packet.subspan(headSize, packet[8]);
    // The header's last byte holds the marks that writePes() sets, where a cleared bit means yes.
    // An empty header counts as 0xFF, without any mark.
    const u8 flags = header.empty() ? 0xFF : header.back();
    Pes pes = {.payload = packet.subspan(headSize + header.size()),
               .hasPts = packet[7] >> 6 && header.size() >= 5,
               .pts = 0,
               .isUnitStart = !(flags & 2),
               .isUnitEnd = !(flags & 1),
               .isFrameEnd = !(flags & 4)};
    if (pes.hasPts) {
        ByteReader in(header);
        in.bits(4);
        // The highest of the 33 bits falls out of the u32, so this time wraps after 2^32 ticks.
        pes.pts = in.bits(3) << 30;
        in.bits(1);
        pes.pts |= in.bits(15) << 15;
        in.bits(1);
        pes.pts |= in.bits(15);
    }

    const u32 type = tracks_[VIDEO].type;
    const bool isH264 = type == PACK_STREAM_H264 || type == PACK_STREAM_H264_PRIVATE;
    bool isDone;
    if (stream != VIDEO) {
        // Where nothing marks the ends of units, other data ends the picture.
        const bool endsPicture = isH264 && copies_.isEmpty();
        // The picture goes out ahead of the data that ended it. If it finds no space, that data
        // isn't taken either.
        isDone = (!endsPicture || packVideoUnit(true)) && takeOther(stream, pes);
    } else if (isH264 || type == PACK_STREAM_H265) {
        isDone = takeVideoUnit(pes);
    } else {
        if (pes.hasPts)
            times_[VIDEO] = times_[PRIVATE] = pes.pts;
        if (type == PACK_STREAM_MPEG2 || type == PACK_STREAM_MJPEG)
            isDone = takePicture(pes, type == PACK_STREAM_MPEG2);
        else
            isDone = RTP_pack_other_stream(param_.videoPayloadType, pes.payload, pes.isUnitEnd);
    }
    return isDone ? PSTORTP_OK : PSTORTP_ERR_SPACE;
}

// Takes all of the data or nothing. The length never exceeds gatherSize, so the subtraction can't
// wrap. False reaches the caller as PSTORTP_ERR_SPACE.
bool PsToRtpConverter::gather(Gathered &unit, Payload data)
{
    if (!unit.data || data.size() > gatherSize - unit.length)
        return false;
    std::copy(data.begin(), data.end(), unit.data + unit.length);
    unit.length += static_cast<u32>(data.size());
    return true;
}

bool PsToRtpConverter::takeVideoUnit(const Pes &pes)
{
    constexpr u8 delimiter[] = {0, 0, 0, 1, 9};
    // A start code in front means that the unit gathered before is whole. It gets the marker if
    // the new payload has another time. The times change only afterwards, so that the old unit is
    // packed while its own time still stands.
    if (startCodeLength(pes.payload)) {
        const bool isNewFrame = pes.hasPts && hasTime_ && pes.pts != times_[VIDEO];
        if (!packVideoUnit(isNewFrame))
            return false;
    }
    if (pes.hasPts) { // a delimiter may have it for the whole frame
        times_[VIDEO] = times_[PRIVATE] = pes.pts;
        hasTime_ = true;
    }
    if (tracks_[VIDEO].type != PACK_STREAM_H265 && pes.payload.size() >= sizeof(delimiter) &&
        std::equal(delimiter, std::end(delimiter), pes.payload.begin()))
        return true;
    if (!gather(video_, pes.payload))
        return false;
    // With descriptors, a unit leaves as soon as its last piece is marked. Without them it waits
    // for the next start code or, in H.264, for a packet of another stream.
    return copies_.isEmpty() || !pes.isUnitEnd || packVideoUnit(pes.isFrameEnd);
}

/** Program streams begin their time anew after half a day, that of RTP goes on. */
void PsToRtpConverter::countAudioTime(const Pes &pes)
{
    const u32 rate = audioClockRate(tracks_[AUDIO].type, pes.payload, copies_.find(DSC_TAG_AUDIO));
    // The signed difference carries the count across the wrap: from 0xFFFFFF00 to 0x100 it is 512,
    // and audioPts_ becomes 0x100000100.
    audioPts_ += static_cast<i32>(pes.pts - static_cast<u32>(audioPts_));
    // At 8000 samples a second, 180000 ticks become 16000.
    times_[AUDIO] = static_cast<u32>(audioPts_ * rate / clockRate);
}

/** Whole pictures: MPEG-2 and JPEG. */
bool PsToRtpConverter::takePicture(const Pes &pes, bool isMpeg2)
{
    if (!gather(other_, pes.payload))
        return false;
    if (!pes.isUnitEnd)
        return true;
    // This only points into other_, so it stays readable after the length is reset, until
    // something is gathered again.
    const Payload picture = other_.bytes();
    other_.length = 0;
    return isMpeg2 ? RTP_pack_mpeg2_stream(picture)
                   : RTP_pack_other_stream(param_.videoPayloadType, picture, true);
}

bool PsToRtpConverter::takeOther(Stream stream, const Pes &pes)
{
    const u32 type = tracks_[stream].type;
    if (pes.hasPts && stream == AUDIO)
        countAudioTime(pes);
    else if (pes.hasPts)
        times_[stream] = pes.pts;
    if (stream == PRIVATE) {
        if (pes.payload.size() >= 12 && pes.payload[0] == 1 && pes.payload[1] == 1)
            return takeTemperature(pes);
        return RTP_pack_other_stream(privatePayload, pes.payload, pes.isUnitEnd);
    }

    if (type != PACK_STREAM_AAC || pes.payload.size() <= adtsHeaderSize)
        return RTP_pack_other_stream(tracks_[AUDIO].payloadType, pes.payload, pes.isUnitEnd);
    // The ADTS header becomes a section with the access unit's size.
    const u32 before = other_.length;
    const Payload unit = pes.payload.subspan(adtsHeaderSize);
    u8 section[4];
    ByteWriter out(section);
    // First the headers' length in bits, then the one header: 13 bits of size above 3 of index. A
    // unit of 200 bytes gives 00 10 06 40.
    out.half(16);
    out.half(static_cast<u32>(unit.size()) << 3);
    const bool isDone = gather(other_, section) && gather(other_, unit) &&
                        RTP_pack_other_stream(tracks_[AUDIO].payloadType,
                                              other_.bytes().subspan(before), pes.isUnitEnd);
    other_.length = before;
    return isDone;
}

/** A piece of a record, whose head tells how many there are. */
bool PsToRtpConverter::takeTemperature(const Pes &pes)
{
    constexpr u32 headSize = 12;
    const Payload head = pes.payload.first(headSize);
    if (!gather(other_, pes.payload.subspan(headSize)))
        return false;
    // head[8] counts the pieces from 0: with 3 in head[7], pieces 0 and 1 wait and piece 2 sends
    // the record.
    if (head[7] > head[8] + 1)
        return true;
    const Payload record = other_.bytes();
    other_.length = 0;
    return RTP_pack_temperature_stream(record, head[4], head[5], pes.isUnitEnd);
}

} // namespace dsp

using dsp::PsToRtpConverter;

u32 PSTORTP_GetMemSize(PSTORTP_PARAM *param)
{
    if (!param)
        return PSTORTP_ERR_NULL;
    param->mem_size = sizeof(PsToRtpConverter) + PsToRtpConverter::buffersSize(*param);
    return PSTORTP_OK;
}

// The unit buffers follow the instance directly in `mem`, which has to last as long as the handle
// is used. The parameters are copied, so `param` itself needn't.
u32 PSTORTP_Create(PSTORTP_PARAM *param, void **handle)
{
    if (!param || !param->mem || !handle)
        return PSTORTP_ERR_NULL;
    if (param->mem_size < sizeof(PsToRtpConverter) + PsToRtpConverter::buffersSize(*param))
        return PSTORTP_ERR_SPACE;
    *handle = new (param->mem)
        PsToRtpConverter(*param, static_cast<u8 *>(param->mem) + sizeof(PsToRtpConverter));
    return PSTORTP_OK;
}

u32 PSTORTP_SetOutBuf(u8 *buffer, u32 size, void *handle)
{
    if (!buffer || !handle)
        return PSTORTP_ERR_NULL;
    static_cast<PsToRtpConverter *>(handle)->setOutput(buffer, size);
    return PSTORTP_OK;
}

u32 PSTORTP_Process(PSTORTP_PROC_PARAM *param, void *handle)
{
    if (!param || !param->input || !handle)
        return PSTORTP_ERR_NULL;
    return static_cast<PsToRtpConverter *>(handle)->process(*param);
}
