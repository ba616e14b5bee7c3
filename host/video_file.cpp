// Both take whole frames, as the library puts them into the pools.
#include "video_file.h"

#include <algorithm>

namespace {

constexpr u8 startCode[] = {0, 0, 0, 1};

void write(FILE *file, std::span<const u8> data)
{
    if (file)
        fwrite(data.data(), 1, data.size(), file);
}

/** One packet of H.264 video: a whole unit, or a part of one. */
void writeVideoPacket(FILE *file, std::span<const u8> payload)
{
    constexpr u8 typeMask = 0x1F, partOfUnit = 28, firstPart = 0x80;
    if ((payload[0] & typeMask) != partOfUnit) {
        write(file, startCode);
        write(file, payload);
        return;
    }
    if (payload[1] & firstPart) {
        const u8 unitHeader[] = {u8((payload[0] & ~typeMask) | (payload[1] & typeMask))};
        write(file, startCode);
        write(file, unitHeader);
    }
    write(file, payload.subspan(2));
}

} // namespace

void writeProgramStream(FILE *file, std::span<u8> stream)
{
    // Each pack header ends with the frame's number, which players take for a start code. All other
    // packets tell their length.
    constexpr u8 packHeader = 0xBA;
    constexpr size_t packHeaderSize = 20, numberSize = 4, headSize = 6;
    for (auto rest = stream; rest.size() >= packHeaderSize;) {
        size_t length = headSize + (rest[4] << 8 | rest[5]);
        if (rest[3] == packHeader) {
            length = packHeaderSize;
            std::ranges::fill(rest.first(length).last(numberSize), 0xFF);
        }
        rest = rest.subspan(std::min(length, rest.size()));
    }
    write(file, stream);
}

u32 writeLiveStream(FILE *file, std::span<const u8> packets)
{
    // Each packet has a prefix with the length of both, low byte first.
    constexpr u32 prefixSize = 4, headerSize = 12;
    constexpr u8 hasPadding = 0x20, endsFrame = 0x80, video = 96;
    u32 frames = 0;
    while (packets.size() > prefixSize + headerSize) {
        u32 length = packets[2] | packets[3] << 8;
        std::span<const u8> packet = packets.subspan(prefixSize, length - prefixSize);
        packets = packets.subspan(length);
        if ((packet[1] & ~endsFrame) != video) // the others tell of device and picture
            continue;
        u32 padding = packet[0] & hasPadding ? packet.back() : 0;
        writeVideoPacket(file, packet.subspan(headerSize, packet.size() - headerSize - padding));
        frames += (packet[1] & endsFrame) != 0;
    }
    return frames;
}
