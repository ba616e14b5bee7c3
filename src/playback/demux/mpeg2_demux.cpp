// Program streams (ISO/IEC 13818-1): pack headers, stream maps and PES packets, with what the
// device's own muxer adds to them.
#include "playback/demux/mpeg2_demux.h"

#include <algorithm>
#include <new>

#include "pack/byte_reader.h"
#include "pack/packer.h"
#include "pack/start_code.h"
#include "playback/demux/mpeg2_demuxer.h"

namespace dsp {
namespace {

// Walks through a program stream packet by packet and reports the payload of each PES packet whose
// stream is in the table. process() clears the results of the last call, then processProgram()
// lets takePacket() cut and dispatch one complete packet at a time. Pack headers and stream maps
// give no piece themselves: they leave the frame number, stream types and descriptors that
// output() attaches to later pieces, so packets must come in stream order. The C functions at the
// end put the instance and its table into the caller's memory, sized by MPEG2Demux_GetMemSize
// before MPEG2Demux_Create.
constexpr u32 startCodeSize = 4;   // with the stream id
constexpr u32 packetHeadSize = 6;  // and the length
constexpr u32 packHeaderSize = 14; // without stuffing
constexpr u32 pesHeaderSize = 9;   // up to its length field
constexpr u32 crcSize = 4;
// Stands for a missing time in streams whose packets carry none.
constexpr u32 noTime = 0xFFFFFFFF;

enum StreamId : u32 {
    idProgramEnd = 0xB9,
    idPackHeader = 0xBA,
    idSystemHeader = 0xBB,
    idStreamMap = 0xBC,
    idPrivate1 = 0xBD,
    idPadding = 0xBE,
    idPrivate2 = 0xBF,
    idFirstAudio = 0xC0,
    idFirstVideo = 0xE0,
    idLastVideo = 0xEF,
    idEcm = 0xF0,
    idEmm = 0xF1,
    idDsmCc = 0xF2,
    idH222E = 0xF8,
    idReserved = 0xFE,
    idDirectory = 0xFF,
};

/** Their packets have no header behind the length. */
bool isBare(u32 id, u32 format)
{
    // Private stream 2 depends on the format: in a program stream takePes reads a PES header from
    // it.
    return id == idEcm || id == idEmm || id == idDsmCc || id == idH222E ||
           (id == idPrivate2 && format == MPEG2_FORMAT_TS);
}

/** From the next packet on; without one the last bytes, which may be the first of its start code.
 */
std::span<u8> findPacket(std::span<u8> data)
{
    std::span<u8> rest = data;
    while (true) {
        rest = rest.subspan(static_cast<size_t>(findStartCode(rest) - rest.data()));
        // A start code with its id needs 4 bytes, so at most 3 can belong to one that is cut off.
        // If the data ends in 00 00 01, these stay and the next call sees the id behind them.
        if (rest.size() < startCodeSize)
            return data.last(std::min<size_t>(data.size(), startCodeSize - 1));
        if (beginsPacket(rest))
            return rest;
        // The id was below 0xB9, as in 00 00 01 67 within a picture, so the search goes on one
        // byte further.
        rest = rest.subspan(1);
    }
}

/** 33 bits of a 90 kHz clock in three groups, without the lowest. */
u32 readClock(ByteReader &in)
{
    in.bits(4);
    const u32 high = in.bits(3);
    in.bits(1);
    const u32 middle = in.bits(15);
    in.bits(1);
    const u32 low = in.bits(15);
    in.bits(1);
    // Without its lowest bit the clock fits 32 bits and counts at 45 kHz. One second is 90000:
    // high 0, middle 2, low 24464, which gives 32768 + 12232 = 45000. The single bits between the
    // groups are markers and are passed over.
    return high << 29 | middle << 14 | low >> 1;
}

} // namespace

bool beginsPacket(std::span<const u8> data)
{
    // The id is read at data[3], which holds only for a start code of 3 bytes.
    return data.size() >= startCodeSize && startCodeLength(data) == 3 &&
           mpeg2_is_valid_packet_id(data[3]);
}

Mpeg2Demuxer::Mpeg2Demuxer(const MPEG2DEMUX_PARAM &param, MPEG2_STREAM *streams)
    : callback_(param.callback), user_(param.user), format_(param.format),
      streams_(streams, param.capacity)
{
    // Free entries must have id 0, because findStream may also be asked to search up to the
    // capacity.
    std::fill(streams_.begin(), streams_.end(), MPEG2_STREAM{});
    auto preset = [this](u32 id, u32 type) {
        if (MPEG2_STREAM *stream = addStream(id))
            stream->type = type;
    };
    // These entries let a stream without a map be read. A later map finds them by id and
    // overwrites their types. When the capacity is too small for all of them, the last ones are
    // left out.
    if (param.videoType) {
        preset(idFirstVideo, param.videoType);
        preset(idPrivate1, PACK_STREAM_PRIVATE);
    }
    if (param.audioType)
        preset(idFirstAudio, param.audioType);
}

i32 Mpeg2Demuxer::findStream(u32 id, u32 count) const
{
    // `count` may be at most the capacity. Beyond count_ the entries are free and have id 0.
    for (u32 i = 0; i < count; i++)
        if (streams_[i].id == id)
            return static_cast<i32>(i);
    return -1;
}

/** The entry of an id, a new one where it has none; null when the table is full. */
MPEG2_STREAM *Mpeg2Demuxer::addStream(u32 id)
{
    // Looking first keeps a repeated map from filling the table with duplicates.
    if (const i32 index = findStream(id, count_); index >= 0)
        return &streams_[static_cast<u32>(index)];
    if (count_ == capacity())
        return nullptr;
    streams_[count_].id = id;
    return &streams_[count_++];
}

Mpeg2Demuxer::Packet Mpeg2Demuxer::takePackHeader(Data data)
{
    if (data.size() < packHeaderSize)
        return {Result::incomplete};
    // MPEG-2 has 01 in the two top bits: 0x44 passes, while 0x21 of an MPEG-1 header does not.
    if (data[4] >> 6 != 1)
        return {Result::damaged};
    // The stuffing length is in the last of the 14 fixed bytes, so the size is checked once before
    // it is read and once more with it.
    const u32 stuffing = data[13] & 7;
    if (data.size() < packHeaderSize + stuffing)
        return {Result::incomplete};
    // With 6 stuffing bytes the last four, at offsets 16 to 19, are the frame number. Any other
    // length leaves the previous number in place.
    if (stuffing == 6)
        frameNumber_ = ByteReader(data.subspan(packHeaderSize + 2)).word();
    systemPacket_ = SYSTEM_PACK_HEADER;
    return {Result::taken, packHeaderSize + stuffing, true};
}

/** The whole map, up to its CRC. */
Mpeg2Demuxer::Packet Mpeg2Demuxer::takeStreamMap(Data data)
{
    // takePacket has cut the data to this one packet of at least 6 bytes, so the difference can't
    // wrap.
    const u32 length = static_cast<u32>(data.size()) - packetHeadSize;
    ByteReader in(data);
    in.skip(packetHeadSize + 1);
    const bool hasMarker = in.byte() & 1;
    const u32 infoLength = in.half();
    // The 10 bytes are two of flags, two length fields of two bytes each and the CRC, which a map
    // has even without descriptors or streams.
    if (length < 10 || length > 1030 || !hasMarker || infoLength + 10 > length)
        return {Result::damaged};
    mpeg2_parse_descriptor_area(in.take(infoLength).data(), infoLength, &streamInfo_, nullptr,
                                nullptr);
    if (in.half() + infoLength + 6 > length)
        return {Result::damaged};
    // An entry is a type, an id and a descriptor length, then the descriptors. A map with one bare
    // entry has 20 bytes: the entry is at 12 to 15, and the 4 left are the CRC, which ends the
    // loop.
    while (in.rest().size() > crcSize) {
        const u32 type = in.byte();
        MPEG2_STREAM *stream = addStream(in.byte());
        // A full table drops the remaining entries, yet the map counts as taken.
        if (!stream)
            break;
        stream->type = type;
        const u32 descriptorLength = in.half();
        const std::span<const u8> descriptors = in.take(descriptorLength);
        // Entries before the damaged one, and this one's type, stay in the table.
        if (!in.isWhole())
            return {Result::damaged};
        mpeg2_parse_descriptor_area(descriptors.data(), descriptorLength, &streamInfo_,
                                    &stream->info.video, &stream->info.audio);
    }
    // Behind the loop, so that this type wins over one given by the map.
    if (MPEG2_STREAM *stream = addStream(idPrivate1))
        stream->type = PACK_STREAM_PRIVATE;
    systemPacket_ = SYSTEM_STREAM_MAP;
    return {Result::taken, static_cast<u32>(data.size()), true};
}

/** A time that the packet does not have stays the stream's last one. */
void Mpeg2Demuxer::takeTimes(std::span<const u8> fields, u32 flags, MPEG2_STREAM &stream)
{
    ByteReader in(fields);
    u32 *const times[] = {&stream.pts, &stream.dts};
    for (u32 i = 0; i < std::size(times); i++) {
        // The shift comes before the mask: 0x80 announces pts, 0x40 dts. Flags of 0x80 therefore
        // change pts alone, and with 0xC0 dts is read from the 5 bytes behind pts.
        if (!(flags & 0x80 >> i))
            continue;
        const u32 time = readClock(in);
        // A header that ends within the time leaves the old value.
        if (in.isWhole())
            *times[i] = time;
    }
}

Mpeg2Demuxer::Packet Mpeg2Demuxer::takePes(Data data, MPEG2_STREAM &stream)
{
    const u32 id = data[3];
    const Packet taken = {Result::taken, static_cast<u32>(data.size()), true};
    stream.id = id;
    // Kept for output(), which makes the encryption mark from it, so it has to be read before any
    // piece goes out.
    if (data.size() > packetHeadSize)
        scrambling_ = data[packetHeadSize] >> 4 & 3;
    if (id == idPadding || id == idReserved)
        return taken;
    if (isBare(id, format_)) {
        stream.pts = noTime;
        stream.dts = noTime;
        output(data.subspan(packetHeadSize), stream);
        return taken;
    }

    // The size is tested first, since the other tests read up to data[8] and subtract 9. A packet
    // of 20 bytes can have at most 11 bytes of further header.
    if (data.size() < pesHeaderSize || data[6] >> 6 != 2 || data[8] > data.size() - pesHeaderSize)
        return {Result::damaged};
    const u32 headerLength = data[8];
    if (id == idPrivate2) {
        stream.pts = 0;
        stream.dts = noTime;
    } else {
        takeTimes(data.subspan(pesHeaderSize, headerLength), data[7], stream);
    }
    // The last header byte holds the unit marks inverted: 0xFC becomes binary 011, start and end
    // of a unit but no frame end, and 0xFF sets none. With a header length of 0 this is the length
    // byte itself, whose 0 sets all three.
    if (hasDescriptors())
        headerFlags_ = ~u32{data[pesHeaderSize + headerLength - 1]};
    output(data.subspan(pesHeaderSize + headerLength), stream);
    return taken;
}

Mpeg2Demuxer::Packet Mpeg2Demuxer::takePacket(Data data)
{
    if (data.size() < startCodeSize)
        return {Result::incomplete};
    if (!beginsPacket(data)) {
        // A media file of the device is passed over without the lost-sync bit.
        if (!isMediaFile(data))
            status_ = MPEG2_LOST_SYNC;
        return {Result::noSync};
    }
    // Only damage sets the bit; an incomplete packet is merely read again later.
    auto noting = [this](Packet packet, u32 badBit) {
        status_ |= packet.result == Result::damaged ? badBit : 0;
        return packet;
    };
    const u32 id = data[3];
    if (id == idProgramEnd)
        return {Result::taken, startCodeSize};
    // Must come before the length is read, because bytes 4 and 5 of a pack header are part of its
    // clock.
    if (id == idPackHeader)
        return noting(takePackHeader(data), MPEG2_BAD_PACK_HEADER);

    if (data.size() < packetHeadSize)
        return {Result::incomplete};
    // The field counts what follows it: 00 0A means 16 bytes in all. The largest packet has 65541
    // bytes, and input that can't hold a packet whole never gets past it.
    const u32 length = packetHeadSize + ByteReader(data.subspan(startCodeSize)).half();
    if (length > data.size())
        return {Result::incomplete};
    if (id == idStreamMap)
        return noting(takeStreamMap(data.first(length)), MPEG2_BAD_STREAM_MAP);
    const i32 index = findStream(id, count_);
    // Skipped by their length, without a piece and not as media.
    if (id == idSystemHeader || id == idDirectory || index < 0)
        return {Result::taken, length};
    return noting(takePes(data.first(length), streams_[static_cast<u32>(index)]), MPEG2_BAD_PES);
}

u32 Mpeg2Demuxer::processProgram(MPEG2DEMUX_PROC_PARAM &call)
{
    u32 answer = MPEG2DEMUX_OK;
    Data left(call.input, call.length);
    while (!left.empty()) {
        const Packet packet = takePacket(left);
        // The rest stays in `left`, and the caller must give it again with more bytes behind it.
        if (packet.result == Result::incomplete)
            break;
        if (packet.result != Result::taken) {
            if (packet.result == Result::damaged)
                answer = MPEG2DEMUX_SKIPPED;
            // One byte further, or the same packet would be found again. If only a tail of up to 3
            // bytes is left, the next round finds it incomplete and ends.
            left = findPacket(left.subspan(1));
            continue;
        }
        call.lastOffset = packet.isMedia ? static_cast<i32>(left.data() - call.input) : -1;
        left = left.subspan(packet.length);
        // Without a callback there is room for one piece, so each call ends after one taken
        // packet, even one such as a pack header that gives no piece.
        if (!callback_)
            break;
    }
    call.left = static_cast<u32>(left.size());
    return answer;
}

void Mpeg2Demuxer::output(Data piece, MPEG2_STREAM &stream)
{
    // The index is the distance from the table's start, so `stream` must be an element of
    // streams_. The piece points into the caller's input.
    output_ = {.index = static_cast<u32>(&stream - streams_.data()),
               .output_type = stream.type,
               .streamId = format_ == MPEG2_FORMAT_PS ? stream.id : stream.pid,
               .reserved = 0,
               .pts = stream.pts,
               .dts = stream.dts,
               .output_buf = piece.data(),
               .output_len = static_cast<u32>(piece.size()),
               .ext_info = nullptr};
    if (hasDescriptors()) {
        const u32 type = streamInfo_.encryptType;
        extension_ = {.unitStart = headerFlags_ >> 1 & 1,
                      .unitEnd = headerFlags_ & 1,
                      .frameEnd = headerFlags_ >> 2 & 1,
                      .encrypt = type && scrambling_ ? type : scrambling_,
                      .stream = streamInfo_,
                      .track = stream.info};
        // Written into the copy only, so the descriptors kept for the stream are unchanged.
        if (mpeg2_is_video_stream(stream.id)) {
            extension_.track.video.word0 = static_cast<i32>(frameNumber_);
            extension_.track.video.frameKind = systemPacket_;
        }
        output_.ext_info = &extension_;
    }
    // output_ and extension_ are reused for the next piece, so a callback has to take what it
    // needs before it returns.
    if (callback_)
        callback_(&output_, user_);
    else
        piece_ = &output_;
}

u32 Mpeg2Demuxer::process(MPEG2DEMUX_PROC_PARAM &call)
{
    // Cleared first, so a call that finds nothing answers with a null p_output.
    piece_ = nullptr;
    status_ = 0;
    const u32 answer = format_ == MPEG2_FORMAT_PS ? processProgram(call) : processTransport(call);
    call.p_output = piece_;
    call.status = status_;
    return answer;
}

namespace {

/** What an instance for these parameters needs; 0 when they are wrong. */
u32 memSize(const MPEG2DEMUX_PARAM &param)
{
    const bool isFormat = param.format == MPEG2_FORMAT_PS || param.format == MPEG2_FORMAT_TS;
    if (!isFormat || param.capacity == 0 || param.capacity > mpeg2StreamMax)
        return 0;
    // The table follows the instance directly; MPEG2Demux_Create relies on this layout.
    return sizeof(Mpeg2Demuxer) + param.capacity * sizeof(MPEG2_STREAM);
}

} // namespace
} // namespace dsp

using dsp::Mpeg2Demuxer;

u32 MPEG2Demux_GetMemSize(MPEG2DEMUX_PARAM *param)
{
    const u32 size = param ? dsp::memSize(*param) : 0;
    if (!size)
        return MPEG2DEMUX_ERR_PARAM;
    param->mem_size = size;
    return MPEG2DEMUX_OK;
}

u32 MPEG2Demux_Create(MPEG2DEMUX_PARAM *param, void **handle)
{
    const u32 size = param ? dsp::memSize(*param) : 0;
    // The size is 0 for a null param, so this test must stay in front of those that read its
    // members.
    if (!size || !handle || !param->mem || param->mem_size < size)
        return MPEG2DEMUX_ERR_PARAM;
    // Both objects live in the caller's memory, which must outlast the handle.
    void *streams = static_cast<u8 *>(param->mem) + sizeof(Mpeg2Demuxer);
    *handle = new (param->mem) Mpeg2Demuxer(*param, static_cast<dsp::MPEG2_STREAM *>(streams));
    return MPEG2DEMUX_OK;
}

u32 MPEG2Demux_Process(MPEG2DEMUX_PROC_PARAM *param, void *handle)
{
    return param && handle ? static_cast<Mpeg2Demuxer *>(handle)->process(*param)
                           : u32{MPEG2DEMUX_ERR_NULL};
}

u32 mpeg2_is_video_stream(u32 streamId)
{
    return streamId >= dsp::idFirstVideo && streamId <= dsp::idLastVideo;
}

u32 mpeg2_is_valid_packet_id(u32 streamId)
{
    return streamId >= dsp::idProgramEnd;
}

i32 mpeg2_get_es_index(u32 streamId, void *handle)
{
    const auto *demuxer = static_cast<const Mpeg2Demuxer *>(handle);
    // Searches entries in use only, so id 0 does not match a free one.
    return demuxer ? demuxer->findStream(streamId, demuxer->count()) : -2;
}

i32 mpeg2_search_program_id(u32 streamId, void *handle)
{
    const auto *demuxer = static_cast<const Mpeg2Demuxer *>(handle);
    // Searches the whole table, so id 0 gives the first free entry, or -1 when none is free.
    return demuxer ? demuxer->findStream(streamId, demuxer->capacity()) : -1;
}
