// Looks into received RTP payloads, for the demultiplexer and the converter to program streams.
#pragma once

#include <algorithm>
#include <span>

#include "pack/byte_reader.h"
#include "pack/video_codec.h"
#include "picture/jpeg_segments.h"

namespace dsp {

/** The type of an H.265 unit. 64 for other layers than the first: an H.264 slice could pass for
 * them. */
inline u32 h265BaseType(u8 first)
{
    return first & 1 ? 64 : h265Codec.nal.type(first);
}

/** The device's own JPEG pictures keep their headers, behind that of the payload. */
inline bool beginsWholeJpeg(std::span<const u8> payload)
{
    constexpr u8 start[] = {0, 0, 0, 0, 1};
    return payload.size() > 9 && std::equal(start, std::end(start), payload.begin()) &&
           isJpeg(payload.subspan(8));
}

/**
 * Hands out the access units of an AAC payload (RFC 3640), which stand behind the headers of them
 * all. False when these don't tell the size of the payload. The device's own frames travel alone,
 * with their ADTS header.
 */
template <typename Take>
bool forEachAacUnit(std::span<const u8> payload, Take take)
{
    ByteReader in(payload);
    const u32 count = in.half() / 16;
    const std::span<const u8> headers = in.take(2 * count);
    const auto sizeOf = [headers](u32 unit) {
        return ByteReader(headers.subspan(2 * unit)).bits(13);
    };
    size_t size = 0;
    for (u32 i = 0; in.isWhole() && i < count; i++)
        size += sizeOf(i);
    if (!in.isWhole() || count == 0 || size != in.rest().size())
        return false;
    for (u32 i = 0; i < count; i++)
        take(in.take(sizeOf(i)));
    return true;
}

} // namespace dsp
