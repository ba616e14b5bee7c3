// One walk over the segments in a JPEG's header, each by its length: what a segment holds may look
// like others, as a thumbnail with a header of its own does.
#pragma once

#include <algorithm>
#include <optional>
#include <span>

#include "dsp/types.h"

namespace dsp {

/** What follows the byte 0xFF at the beginning of a segment. */
enum JpegMarker : u8 {
    jpegFrame = 0xC0,  // size and components of a baseline picture
    jpegScan = 0xDA,   // the last one: coded data follows
    jpegTables = 0xDB, // for quantization
    jpegExif = 0xE1,
    jpegComment = 0xFE,
};

struct JpegSegment {
    u8 marker;
    std::span<const u8> data; // behind the length, as far as the picture goes
    bool isWhole;
};

inline bool isJpeg(std::span<const u8> picture)
{
    return picture.size() >= 2 && picture[0] == 0xFF && picture[1] == 0xD8;
}

/** Cuts the next segment off a picture; none behind a scan's. Passes over bytes between them. */
inline std::optional<JpegSegment> takeJpegSegment(std::span<const u8> &picture)
{
    constexpr size_t headSize = 4;
    for (; picture.size() >= headSize; picture = picture.subspan(1)) {
        const u8 marker = picture[1];
        const size_t length = picture[2] << 8 | picture[3]; // with its own two bytes
        const bool hasLength = marker >= 0xC0 && (marker < 0xD0 || marker > 0xD9) && marker < 0xFF;
        if (picture[0] != 0xFF || !hasLength || length < 2)
            continue;
        const std::span<const u8> rest = picture.subspan(headSize);
        const std::span<const u8> data = rest.first(std::min(length - 2, rest.size()));
        picture = marker == jpegScan ? std::span<const u8>() : rest.subspan(data.size());
        return JpegSegment{marker, data, data.size() == length - 2};
    }
    return {};
}

/** The data of the first segment with this marker; empty when there is none or it is cut. */
inline std::span<const u8> findJpegSegment(std::span<const u8> picture, JpegMarker marker)
{
    while (const auto segment = takeJpegSegment(picture))
        if (segment->marker == marker)
            return segment->isWhole ? segment->data : std::span<const u8>();
    return {};
}

} // namespace dsp
