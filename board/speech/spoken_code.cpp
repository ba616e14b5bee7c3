// The tones of the spoken codes, made and found.
#include "board/speech/spoken_code.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

namespace board {
namespace {

// That is 1280 samples, or four windows. However the windows fall, at least three lie wholly
// within a tone, and addTone needs two alike in a row.
constexpr u32 toneSamples = speechRate * 80 / 1000;
constexpr double fullScale = 32768;
constexpr u32 wordCount = 17;

// Tones are numbered from 1: those of the words, then these.
constexpr u32 firstTone = wordCount + 1, lastTone = wordCount + 2;

constexpr u32 pitch(u32 tone)
{
    // Words run from 1000 Hz for tone 1 to 2600 Hz for tone 17. Every pitch is a multiple of 50
    // Hz, so a window holds whole periods of it and the filters of the other tones stay near zero.
    return tone == firstTone ? 600 : tone == lastTone ? 3000 : 1000 + 100 * (tone - 1);
}

/** The factor of the Goertzel filter for each tone. */
const auto factors = [] {
    std::array<double, lastTone> factors;
    for (u32 i = 0; i < lastTone; i++)
        factors[i] = toneFactor(pitch(i + 1));
    return factors;
}();

} // namespace

std::vector<i16> speakWord(const SpokenWord &word)
{
    const double amplitude = fullScale * std::pow(10, word.level / 20.0);
    std::vector<i16> samples;
    samples.reserve(3 * toneSamples);
    // An id above 16 would run into the numbers of the first and last tone.
    for (u32 tone : {firstTone, word.id + 1, lastTone})
        for (u32 i = 0; i < toneSamples; i++) {
            // The phase starts at zero for each tone; 80 ms hold whole periods of every pitch, so
            // the tones join without a jump.
            const double turns = double(pitch(tone)) * i / speechRate;
            const long sample = std::lround(amplitude * std::sin(2 * std::numbers::pi * turns));
            // At level 0 a peak rounds to 32768, one more than an i16 can hold.
            samples.push_back(std::clamp(sample, long{INT16_MIN}, long{INT16_MAX}));
        }
    return samples;
}

WordFinder::Tone WordFinder::findTone() const
{
    constexpr double leastAmplitude = 16, leastShare = 0.6;
    const double energy = energyOf(window_);
    // A tone holds half the square of its amplitude in each sample.
    if (energy < leastAmplitude * leastAmplitude * windowSamples / 2)
        return {};
    Tone strongest = {};
    for (u32 i = 0; i < lastTone; i++)
        if (double amplitude = findAmplitude(window_, factors[i]); amplitude > strongest.amplitude)
            strongest = {i + 1, amplitude};
    // The energy that this tone alone would have: amplitude 100 gives 100 * 100 * 320 / 2 =
    // 1,600,000, which passes while the whole window has no more than about 2,666,000.
    const double held = strongest.amplitude * strongest.amplitude * windowSamples / 2;
    return strongest.amplitude >= leastAmplitude && held >= leastShare * energy ? strongest
                                                                                : Tone{};
}

std::optional<SpokenWord> WordFinder::addTone(const Tone &tone)
{
    const Tone before = std::exchange(last_, tone);
    empty_ = tone.number ? 0 : empty_ + 1;
    // Three empty windows forget a word that is half heard; shorter gaps do not. Later ones need
    // no reset, as only a tone can change the state again.
    if (empty_ == 3) {
        current_ = word_ = 0;
        isBegun_ = false;
    }
    // A tone counts from its second window on, so a single window that mixes two neighbouring
    // tones changes nothing.
    if (!tone.number || tone.number != before.number)
        return {};

    // The first of the two windows may hold only part of the tone and so seem too quiet.
    const double amplitude = std::max(tone.amplitude, before.amplitude);
    if (tone.number == current_) {
        if (tone.number == word_)
            level_ = std::max(level_, amplitude);
        return {};
    }
    current_ = tone.number;
    // Each new tone takes back what was expected before, so only first, middle and last tone in
    // direct sequence give a word.
    const u32 word = std::exchange(word_, 0);
    const bool wasBegun = std::exchange(isBegun_, tone.number == firstTone);
    // The number goes back to an id; amplitude 3276.8 gives 20 * log10(0.1) = −20 dB.
    if (tone.number == lastTone && word)
        return SpokenWord{word - 1, i32(std::lround(20 * std::log10(level_ / fullScale)))};
    if (tone.number <= wordCount && wasBegun) {
        word_ = tone.number;
        level_ = amplitude;
    }
    return {};
}

std::optional<SpokenWord> WordFinder::hear(std::span<const i16> samples)
{
    std::optional<SpokenWord> heard;
    while (!samples.empty()) {
        // What does not fill a window waits in window_ for the next call, so pieces can have any
        // length.
        const size_t count = std::min<size_t>(windowSamples - fill_, samples.size());
        std::copy_n(samples.begin(), count, window_ + fill_);
        samples = samples.subspan(count);
        fill_ += count;
        if (fill_ < windowSamples)
            break;
        fill_ = 0;
        if (auto word = addTone(findTone()))
            heard = word;
    }
    return heard;
}

} // namespace board
