// Transport streams (ISO/IEC 13818-1): packets of 188 bytes, program tables and program maps.
#include <algorithm>

#include "pack/byte_reader.h"
#include "playback/demux/mpeg2_demuxer.h"

namespace dsp {
namespace {

constexpr u32 packetSize = 188;
constexpr u32 headerSize = 4;
constexpr u8 syncByte = 0x47;
constexpr u32 firstFreePid = 16;
constexpr u32 nullPid = 8191;
constexpr u32 crcSize = 4;
constexpr u32 sectionHeadSize = 3; // table id and length
constexpr u32 pesHeadSize = 6;

enum TableId : u32 { tablePrograms = 0, tableProgramMap = 2 };

/** A length in the lower 12 bits of two bytes. */
u32 readLength(ByteReader &in)
{
    return in.half() & 0xFFF;
}

// A PID in the lower 13 bits of two bytes: 0xE1 0x00 gives 0x100.
u32 readPid(ByteReader &in)
{
    return in.half() & 0x1FFF;
}

} // namespace

/** The programs of the stream and the PIDs of their maps. */
void Mpeg2Demuxer::takeProgramTable(std::span<const u8> section)
{
    ByteReader in(section);
    // Table id and length, stream id, version and the two section numbers: 3 + 2 + 1 + 2 bytes.
    in.skip(8);
    while (in.rest().size() >= 4) {
        const u32 number = in.half();
        const u32 pid = readPid(in);
        // Program 0 names the network PID, not a map.
        if (!number)
            continue;
        // Rows fill from the front and none is emptied here, so the row of a known number comes
        // before the first free one and a repeated table updates it. When the array is full, a new
        // program is passed over.
        auto slot = std::find_if(programs_.begin(), programs_.end(), [number](const Program &row) {
            return row.number == number || !row.number;
        });
        if (slot != programs_.end())
            *slot = {number, pid};
    }
}

/** The elementary streams of a program; false for a damaged map. */
bool Mpeg2Demuxer::takeProgramMap(std::span<const u8> section)
{
    ByteReader in(section);
    in.skip(sectionHeadSize);
    const u32 number = in.half();
    in.byte();
    const u32 sectionNumbers = in.half(); // of this one and the last
    in.half();
    const u32 infoLength = readLength(in);
    const std::span<const u8> info = in.take(infoLength);
    // The descriptors are read only after isWhole() has confirmed that infoLength lay inside the
    // section. A map split over several sections is refused, since both section numbers must be 0.
    if (number != program_->number || sectionNumbers || !in.isWhole())
        return false;
    mpeg2_parse_descriptor_area(info.data(), infoLength, &streamInfo_, nullptr, nullptr);
    // Five bytes are the fixed part of a row: type, PID and descriptor length. Streams beyond
    // capacity() are ignored. A row with damaged descriptors has already taken its new type and
    // PID when false is returned.
    for (u32 i = 0; i < capacity() && in.rest().size() >= 5; i++) {
        MPEG2_STREAM &stream = streams_[i];
        stream.type = in.byte();
        stream.pid = readPid(in);
        const u32 length = readLength(in);
        const std::span<const u8> descriptors = in.take(length);
        if (!in.isWhole())
            return false;
        mpeg2_parse_descriptor_area(descriptors.data(), length, &streamInfo_, &stream.info.video,
                                    &stream.info.audio);
    }
    return true;
}

/** A table that fits into one packet; others are left out. */
Mpeg2Demuxer::Result Mpeg2Demuxer::takeTable(Data payload, bool hasPointer, u32 tableId)
{
    // The pointer byte counts the bytes before the section: with 0 it starts at once, at
    // payload[1].
    if (hasPointer) {
        if (payload.empty() || payload[0] >= payload.size()) {
            status_ |= MPEG2_LOST_SYNC;
            return Result::damaged;
        }
        payload = payload.subspan(1 + payload[0]);
    }
    if (payload.size() < sectionHeadSize)
        return Result::incomplete;
    ByteReader in(payload);
    const bool isTable = in.byte() == tableId;
    const u32 lengthField = in.half();
    const u32 length = lengthField & 0xFFF;
    // What must follow the length field: for programs 5 bytes of head and the checksum of 4, for a
    // map 4 more. Without the checksum, 8 or 12 bytes then remain, just the fixed heads that the
    // two readers take.
    const u32 leastLength = tableId == tablePrograms ? 9 : 13;
    bool isGood = isTable && !(lengthField & 0x4000);
    // A section that runs on into another packet is no damage: this result lets processTransport
    // go on with the next packet instead of searching for a sync byte.
    if (isGood && sectionHeadSize + length > payload.size())
        return Result::incomplete;
    isGood = isGood && length >= leastLength;
    if (isGood) {
        const std::span<const u8> section = payload.first(sectionHeadSize + length - crcSize);
        if (tableId == tablePrograms)
            takeProgramTable(section);
        else
            isGood = takeProgramMap(section);
    }
    if (isGood)
        return Result::taken;
    status_ |= tableId == tablePrograms ? MPEG2_BAD_PAT : MPEG2_BAD_PMT;
    return Result::damaged;
}

Mpeg2Demuxer::Result Mpeg2Demuxer::takeTransportPacket(Data packet)
{
    if (packet[0] != syncByte) {
        if (!isMediaFile(packet))
            status_ |= MPEG2_LOST_SYNC;
        return Result::noSync;
    }
    ByteReader in(packet);
    in.byte();
    in.bits(1);
    const bool beginsUnit = in.bits(1);
    in.bits(1);
    const u32 pid = in.bits(13);
    in.bits(2);
    const bool hasAdaptation = in.bits(1);
    const bool hasPayload = in.bits(1);
    if (!hasPayload)
        return Result::taken;
    Data payload = packet.subspan(headerSize);
    if (hasAdaptation) {
        // The length byte does not count itself. 183 is the largest that passes, and it leaves the
        // payload empty.
        if (payload[0] >= payload.size()) {
            status_ |= MPEG2_LOST_SYNC;
            return Result::damaged;
        }
        payload = payload.subspan(1 + payload[0]);
    }

    if (pid == 0)
        return takeTable(payload, beginsUnit, tablePrograms);
    if (pid < firstFreePid || pid == nullPid) {
        status_ |= MPEG2_RESERVED_PID;
        return Result::taken;
    }
    const auto program =
        std::find_if(programs_.begin(), programs_.end(),
                     [pid](const Program &row) { return row.number && row.mapPid == pid; });
    if (program != programs_.end()) {
        // takeProgramMap compares the map's number with this row, so it must be set before the
        // table is read.
        program_ = &*program;
        return takeTable(payload, beginsUnit, tableProgramMap);
    }
    const auto stream = std::find_if(streams_.begin(), streams_.end(),
                                     [pid](const MPEG2_STREAM &row) { return row.pid == pid; });
    if (stream == streams_.end() || payload.empty())
        return Result::taken;
    if (!beginsUnit) {
        output(payload, *stream);
        return Result::taken;
    }
    if (payload.size() < pesHeadSize)
        return Result::incomplete;
    if (!beginsPacket(payload))
        return Result::noSync;
    return takePes(payload, *stream).result;
}

// Consumes packets and reports in call.left how many bytes remain: 400 bytes of good packets, with
// a callback, are two packets and 24 left. One skip makes the answer for the whole call
// MPEG2DEMUX_SKIPPED.
u32 Mpeg2Demuxer::processTransport(MPEG2DEMUX_PROC_PARAM &call)
{
    u32 answer = MPEG2DEMUX_OK;
    Data left(call.input, call.length);
    while (left.size() >= packetSize) {
        const Result result = takeTransportPacket(left.first(packetSize));
        if (result == Result::noSync || result == Result::damaged) {
            answer = MPEG2DEMUX_SKIPPED;
            // A sync byte counts only when the next packet has its own.
            do
                left = left.subspan(1);
            while (left.size() > packetSize &&
                   !(left[0] == syncByte && left[packetSize] == syncByte));
            // Too little is left to see a second sync byte, so these bytes go back to the caller
            // through call.left.
            if (left.size() <= packetSize)
                break;
            continue;
        }
        // Start of the last accepted packet; not written while that is the first of the input.
        if (left.data() != call.input)
            call.lastOffset = static_cast<i32>(left.data() - call.input);
        left = left.subspan(packetSize);
        if (!callback_)
            break;
    }
    call.left = static_cast<u32>(left.size());
    return answer;
}

} // namespace dsp
