// What the payloads of the device's RTP streams carry, as program streams number it. For the
// demultiplexer and both converters.
#pragma once

#include <algorithm>
#include <iterator>
#include <span>

#include "pack/byte_reader.h"
#include "pack/packer.h"
#include "pack/video_codec.h"
#include "picture/jpeg_segments.h"

namespace dsp {

constexpr u32 otherG726 = 0x98; // a second number of it

struct PayloadType {
    u32 payloadType;
    bool isVideo;
    u32 streamType;
};

/** Of a payload type with several numbers the first one is written. */
inline constexpr PayloadType payloadTypes[] = {
    {0, false, PACK_STREAM_G711U},        {8, false, PACK_STREAM_G711A},
    {14, false, PACK_STREAM_MPEG1_AUDIO}, {14, false, PACK_STREAM_MPEG2_AUDIO},
    {26, true, PACK_STREAM_MJPEG},        {32, true, PACK_STREAM_MPEG2},
    {98, false, PACK_STREAM_G722},        {100, false, 0xA6},
    {102, false, PACK_STREAM_G726},       {102, false, otherG726},
    {104, false, PACK_STREAM_AAC},        {115, false, 0xA5},
};

/** The first row with this value; null for none. */
constexpr const PayloadType *findPayloadType(u32 PayloadType::*field, u32 value)
{
    const auto *row = std::ranges::find(payloadTypes, value, field);
    return row == std::end(payloadTypes) ? nullptr : row;
}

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
