// Sound of 16,000 Hz in the short windows in which everybody who listens to speech judges it.
#pragma once

#include <algorithm>
#include <span>

#include "dsp/types.h"

namespace board {

constexpr u32 speechRate = 16000;
constexpr u32 windowSamples = 320; // 20 ms

/** Takes the next window from the front; at the end it can be shorter. */
inline std::span<const i16> takeWindow(std::span<const i16> &samples)
{
    const auto window = samples.first(std::min<size_t>(windowSamples, samples.size()));
    samples = samples.subspan(window.size());
    return window;
}

/** The sum of the squares. */
double energyOf(std::span<const i16> window);

/** What findAmplitude needs to know of a tone. */
double toneFactor(u32 hertz);
double findAmplitude(std::span<const i16> window, double toneFactor);

} // namespace board
