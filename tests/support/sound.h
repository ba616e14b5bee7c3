// Tones, to be sent through whatever changes sound, and to be found again behind it.
#pragma once

#include <span>
#include <vector>

#include "dsp/types.h"

namespace test {

/** `count` samples; with more channels, each next one sounds `hertz` higher. */
std::vector<i16> tone(u32 hertz, u32 rate, u32 count, double amplitude = 8000, u32 channels = 1);

/** The amplitude of a tone within samples. */
double strength(std::span<const i16> samples, u32 hertz, u32 rate);

/**
 * How far a tone strays from its first tenth of a second, as a part of its amplitude: near 0 for
 * one without gaps, since behind each gap it goes on in another phase.
 */
double unsteadiness(std::span<const i16> samples, u32 hertz, u32 rate);

/** So many frames of an MP3 file with such a tone: stereo, 128 kbit/s. */
std::vector<u8> mp3Tone(u32 hertz, u32 rate, u32 frames);

} // namespace test
