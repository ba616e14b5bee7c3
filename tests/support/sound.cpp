#include "tests/support/sound.h"

#include <algorithm>
#include <cmath>
#include <complex>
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

namespace {

/** Amplitude and phase of a tone in so many samples from a place on. */
std::complex<double> findTone(std::span<const i16> samples, u32 start, u32 count, u32 hertz,
                              u32 rate)
{
    std::complex<double> sum;
    for (u32 i = start; i < start + count; i++)
        sum += std::polar<double>(samples[i], -2 * std::numbers::pi * hertz * i / rate);
    return 2.0 / count * sum;
}

} // namespace

double test::strength(std::span<const i16> samples, u32 hertz, u32 rate)
{
    return std::abs(findTone(samples, 0, samples.size(), hertz, rate));
}

double test::unsteadiness(std::span<const i16> samples, u32 hertz, u32 rate)
{
    const u32 length = rate / 10;
    const std::complex<double> first = findTone(samples, 0, length, hertz, rate);
    double stray = 0;
    for (u32 start = length; start + length <= samples.size(); start += length)
        stray = std::max(stray, std::abs(findTone(samples, start, length, hertz, rate) - first));
    return stray / std::abs(first);
}

std::vector<i16> test::speakWords(std::initializer_list<board::SpokenWord> words)
{
    std::vector<i16> sound;
    for (const board::SpokenWord &word : words) {
        std::ranges::copy(board::speakWord(word), std::back_inserter(sound));
        sound.resize(sound.size() + board::speechRate * 400 / 1000);
    }
    return sound;
}

std::vector<i16> test::speakUtterance(u32 hertz, u32 ms)
{
    std::vector<i16> sound = tone(hertz, board::speechRate, board::speechRate / 1000 * ms);
    sound.resize(sound.size() + board::speechRate / 2);
    return sound;
}

AUDIO_PLAY_PRM test::rawClip(const std::vector<i16> &samples, u32 rate)
{
    AUDIO_PLAY_PRM clip = {};
    clip.audioBuf = samples.data();
    clip.audioDataLen = samples.size() * sizeof(i16);
    clip.enType = AUDIO_CLIP_RAW;
    clip.sampleRate = rate;
    clip.audioPlayType = 1;
    return clip;
}

std::vector<u8> test::mp3Tone(u32 hertz, u32 rate, u32 frames, u32 bitRate)
{
    const u32 frameSamples = (rate < 32000 ? 576 : 1152) * 2;
    auto encoder = board::codecs().makeSoundCoder({board::SoundCodec::Mp3, true, 2, rate, bitRate});
    const std::vector<i16> samples = tone(hertz, rate, frames * frameSamples / 2, 8000, 2);
    std::vector<u8> file;
    for (u32 i = 0; i < frames; i++) {
        auto *frame = reinterpret_cast<const u8 *>(&samples[i * frameSamples]);
        std::ranges::copy(encoder->code({frame, frameSamples * sizeof(i16)}),
                          std::back_inserter(file));
    }
    return file;
}
