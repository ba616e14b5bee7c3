#include "tests/support/sound.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

#include "board/video/codec.h"

std::vector<i16> test::tone(u32 hertz, u32 rate, u32 count, double amplitude, u32 channels)
{
    std::vector<i16> samples(count * channels);
    for (u32 i = 0; i < samples.size(); i++)
        samples[i] = i16(amplitude * std::sin(2 * std::numbers::pi * hertz * (i % channels + 1) *
                                              (i / channels) / rate));
    return samples;
}

double test::strength(std::span<const i16> samples, u32 hertz, u32 rate)
{
    double real = 0, imaginary = 0;
    for (size_t i = 0; i < samples.size(); i++) {
        double angle = 2 * std::numbers::pi * hertz * i / rate;
        real += samples[i] * std::cos(angle);
        imaginary += samples[i] * std::sin(angle);
    }
    return 2 * std::hypot(real, imaginary) / samples.size();
}

std::vector<u8> test::mp3Tone(u32 hertz, u32 rate, u32 frames)
{
    constexpr u32 frameSamples = 1152 * 2;
    auto encoder = board::codecs().makeSoundCoder({board::SoundCodec::Mp3, true, 2, rate});
    const std::vector<i16> samples = tone(hertz, rate, frames * 1152, 8000, 2);
    std::vector<u8> file;
    for (u32 i = 0; i < frames; i++) {
        auto *frame = reinterpret_cast<const u8 *>(&samples[i * frameSamples]);
        std::ranges::copy(encoder->code({frame, frameSamples * sizeof(i16)}),
                          std::back_inserter(file));
    }
    return file;
}
