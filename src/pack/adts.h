// The ADTS header, which stands before each frame of AAC in streams, and the numbers of sampling
// rates in it and in MPEG-4 descriptions.
#pragma once

#include <algorithm>
#include <array>
#include <iterator>
#include <span>

#include "pack/byte_writer.h"

namespace dsp {

constexpr u32 adtsHeaderSize = 7;
constexpr u32 aacFrameSamples = 1024;

inline constexpr u32 g_lSampleFrequencyIndex[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                                  22050, 16000, 12000, 11025, 8000,  7350};

/** The number of a sampling rate. An unknown one counts as 16 kHz. */
constexpr u32 sampleRateIndex(u32 rate)
{
    constexpr u32 unknown = 8;
    const auto *const end = std::end(g_lSampleFrequencyIndex);
    const u32 *found = std::find(std::begin(g_lSampleFrequencyIndex), end, rate);
    return found == end ? unknown : static_cast<u32>(found - g_lSampleFrequencyIndex);
}

/** How much of a frame is its header, which can have a checksum; 0 for a frame without. */
constexpr u32 adtsHeaderLength(std::span<const u8> frame)
{
    constexpr u32 checksumSize = 2;
    if (frame.size() < adtsHeaderSize + checksumSize || frame[0] != 0xFF ||
        (frame[1] & 0xF6) != 0xF0)
        return 0;
    return adtsHeaderSize + (frame[1] & 1 ? 0 : checksumSize);
}

/** The sampling rate in the header of a frame; 0 for a frame without header. */
constexpr u32 adtsSampleRate(std::span<const u8> frame)
{
    if (adtsHeaderLength(frame) == 0)
        return 0;
    const u32 index = frame[2] >> 2 & 15;
    return index < std::size(g_lSampleFrequencyIndex) ? g_lSampleFrequencyIndex[index] : 0;
}

/** The size of a frame, with the header with which it begins. */
constexpr u32 adtsFrameSize(std::span<const u8, adtsHeaderSize> header)
{
    return (header[3] & 3) << 11 | header[4] << 3 | header[5] >> 5;
}

/** The header of a frame that has come without. */
inline std::array<u8, adtsHeaderSize> makeAdtsHeader(u32 sampleRate, u32 channels, size_t frameSize)
{
    std::array<u8, adtsHeaderSize> header;
    ByteWriter out(header.data());
    out.half(0xFFF9); // MPEG-2, no CRC
    out.bits(2, 1);   // low complexity
    out.bits(4, sampleRateIndex(sampleRate));
    out.bits(1, 0);
    out.bits(3, channels);
    out.bits(4, 0);
    out.bits(13, static_cast<u32>(frameSize + header.size()));
    out.bits(13, 0x1FFC);
    return header;
}

} // namespace dsp
