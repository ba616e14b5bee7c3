// Goertzel filters find single tones.
#include "board/speech/window.h"

#include <cmath>
#include <numbers>

namespace board {

double energyOf(std::span<const i16> window)
{
    double energy = 0;
    for (i16 sample : window)
        energy += double(sample) * sample;
    return energy;
}

double toneFactor(u32 hertz)
{
    return 2 * std::cos(2 * std::numbers::pi * hertz / speechRate);
}

double findAmplitude(std::span<const i16> window, double toneFactor)
{
    double last = 0, beforeLast = 0;
    for (i16 sample : window) {
        // A resonator tuned to the tone: only that pitch builds up over the window.
        double next = sample + toneFactor * last - beforeLast;
        beforeLast = last;
        last = next;
    }
    // Rounding can bring this just below zero, where the root would give NaN.
    double power = last * last + beforeLast * beforeLast - toneFactor * last * beforeLast;
    // A sine of amplitude A over whole periods leaves a root of A * size / 2; this undoes it. The
    // window must not be empty.
    return 2 * std::sqrt(std::max(power, 0.0)) / window.size();
}

} // namespace board
