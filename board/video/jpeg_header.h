// What the header of a JPEG says: for the decoder unit and the software JPEG library.
#pragma once

#include <optional>
#include <span>

#include "board/memory/picture.h"
#include "dsp/types.h"

namespace board {

struct JpegHeader {
    bool isProgressive;
    u32 components; // 1 to 4
    u32 width;
    u32 height;
    u32 sampling; // H0 V0 H1 V1 H2 V2 H3 V3, four bits each from the top
};

/** Nothing for a header that is cut short or not that of a baseline or progressive JPEG. */
std::optional<JpegHeader> readJpegHeader(std::span<const u8> file);

/**
 * Whether a decoded picture is the one that its header has announced, and that its buffer was made
 * for. A file can have a second header behind the first.
 */
bool isAnnounced(const Picture &decoded, u32 width, u32 height, u32 components);

} // namespace board
