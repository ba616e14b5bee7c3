// Wave files: where their samples lie, and how they become sound of 16 bits and one channel.
#pragma once

#include <span>

#include "dsp/types.h"

namespace dsp {

/** How samples lie in memory. */
struct SampleFormat {
    u32 coding; // as in wave files: 1 whole numbers, 3 floating-point ones, 6 A-law, 7 µ-law
    u32 bits;
    u32 channels;
    u32 sampleRate; // 0: nothing tells it
};

/** Of samples that come without a description. */
constexpr SampleFormat plainSamples = {1, 16, 1, 0};

/** Whether readSamples() knows the samples, and the speaker their rate. */
bool isPlayable(const SampleFormat &format);

/** The bytes that all channels of one moment take. */
constexpr u32 blockBytes(const SampleFormat &format)
{
    return (format.bits + 7) / 8 * format.channels;
}

/** The samples of a file. What it tells of them replaces `format`; some tell nothing. */
std::span<const u8> findSamples(std::span<const u8> file, SampleFormat &format);

/** Mixes the channels of playable samples into one. */
void readSamples(std::span<const u8> samples, const SampleFormat &format, i16 *out);

} // namespace dsp
