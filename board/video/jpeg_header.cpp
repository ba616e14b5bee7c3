// Reads a JPEG up to its frame header.
#include "board/video/jpeg_header.h"

#include "platform/align.h"

namespace board {
namespace {

enum Marker : u8 {
    START_OF_FRAME = 0xC0, // baseline
    START_OF_FRAME_EXTENDED = 0xC1,
    START_OF_FRAME_PROGRESSIVE = 0xC2,
    START_OF_IMAGE = 0xD8,
};

/** The marker's body; the rest of the file follows it. Empty when it is not whole. */
std::span<const u8> takeSegment(std::span<const u8> &file)
{
    if (file.size() < 4 || file[0] != 0xFF)
        return {};
    // The length is big-endian and counts its own two bytes but not the marker. FF DB 00 43 means
    // 67: a body of 65 bytes, and the file moves on by 69.
    size_t length = file[2] << 8 | file[3];
    if (length < 2 || file.size() < 2 + length)
        return {};
    auto body = file.subspan(4, length - 2);
    file = file.subspan(2 + length);
    return body;
}

std::optional<JpegHeader> readFrameHeader(std::span<const u8> body)
{
    constexpr size_t fixedSize = 6, componentSize = 3;
    // The first byte is the number of bits per sample; only 8 is accepted.
    if (body.size() < fixedSize || body[0] != 8)
        return {};
    JpegHeader header = {};
    header.height = body[1] << 8 | body[2];
    header.width = body[3] << 8 | body[4];
    header.components = body[5];
    // Tested before the loop, which reads three bytes per component and has room for four in
    // sampling.
    if (header.width == 0 || header.height == 0 || header.components < 1 || header.components > 4 ||
        body.size() < fixedSize + componentSize * header.components)
        return {};
    for (u32 i = 0; i < header.components; i++) {
        u32 factors = body[fixedSize + componentSize * i + 1];
        if (factors >> 4 < 1 || factors >> 4 > 4 || (factors & 15) < 1 || (factors & 15) > 4)
            return {};
        // The first component goes to the top byte: factors 0x22, 0x11 and 0x11 become 0x22111100.
        header.sampling |= factors << (24 - 8 * i);
    }
    return header;
}

} // namespace

std::optional<JpegHeader> readJpegHeader(std::span<const u8> file)
{
    if (file.size() < 2 || file[0] != 0xFF || file[1] != START_OF_IMAGE)
        return {};
    file = file.subspan(2);
    while (file.size() >= 2) {
        // Dropping one byte leaves the next 0xFF in front, so any number of filling bytes is
        // skipped.
        if (file[1] == 0xFF) { // filling in front of a marker
            file = file.subspan(1);
            continue;
        }
        // Read first, since takeSegment moves file past the segment.
        u8 marker = file[1];
        auto body = takeSegment(file);
        if (marker >= START_OF_FRAME && marker <= START_OF_FRAME_PROGRESSIVE) {
            auto header = readFrameHeader(body);
            if (header)
                header->isProgressive = marker == START_OF_FRAME_PROGRESSIVE;
            // The first frame header decides, even if it is broken; an empty body from a cut
            // segment fails in readFrameHeader.
            return header;
        }
        // Tables and comments may come first; a picture without a frame header may not.
        bool isTable = marker == 0xC4 || marker == 0xDB || marker == 0xDD || marker >= 0xE0;
        // A whole segment of length 2 also has an empty body, but one that points into the file;
        // only a failed takeSegment gives a null pointer, and then file has not moved.
        if (!isTable || body.data() == nullptr)
            return {};
    }
    return {};
}

bool isAnnounced(const Picture &decoded, u32 width, u32 height, u32 components)
{
    // Decoded sides are even, so a header of 641 x 481 matches a picture of 640 x 480. Grey must
    // go with exactly one component.
    return decoded.width == dsp::alignDown(width, 2) &&
           decoded.height == dsp::alignDown(height, 2) &&
           (decoded.format == SOC_FORMAT_GREY) == (components == 1);
}

} // namespace board
