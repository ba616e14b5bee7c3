/*
 * Describes a voice by how its energy spreads over bands of pitch, and compares such descriptions.
 * VoiceEnergy adds up the squared amplitudes of five tones per band, window by window; model turns
 * the sums into shares, so that loudness and duration drop out. similarityOf then needs only the
 * shares.
 */
#include "board/speech/voice_model.h"

#include <cmath>
#include <cstring>
#include <numeric>

#include "board/speech/window.h"

namespace board {
namespace {

constexpr char header[] = {'S', 'V', 'R', 'E'};

constexpr u32 bandTones = 5;
constexpr u32 toneStep = 50; // Hz

const auto factors = [] {
    std::array<double, voiceBands * bandTones> factors;
    // From 0 to 3950 Hz; tone 7, 350 Hz, belongs to band 7 / 5 = 1.
    for (u32 i = 0; i < factors.size(); i++)
        factors[i] = toneFactor(i * toneStep);
    return factors;
}();

} // namespace

void VoiceEnergy::add(std::span<const i16> window)
{
    for (u32 i = 0; i < factors.size(); i++) {
        const double amplitude = findAmplitude(window, factors[i]);
        bands_[i / bandTones] += amplitude * amplitude;
    }
}

void VoiceEnergy::add(const VoiceEnergy &other)
{
    for (u32 i = 0; i < voiceBands; i++)
        bands_[i] += other.bands_[i];
}

VoiceModel VoiceEnergy::model() const
{
    const double sum = std::accumulate(bands_.begin(), bands_.end(), 0.0);
    VoiceModel model = {};
    memcpy(model.header, header, sizeof(header));
    // Without any energy the shares stay zero instead of being divided by zero.
    for (u32 i = 0; i < voiceBands && sum > 0; i++)
        model.shares[i] = bands_[i] / sum;
    return model;
}

bool isModel(const VoiceModel &model)
{
    return memcmp(model.header, header, sizeof(header)) == 0;
}

float similarityOf(const VoiceModel &first, const VoiceModel &second)
{
    float difference = 0;
    for (u32 i = 0; i < voiceBands; i++)
        difference += std::abs(first.shares[i] - second.shares[i]);
    // Shares without a common band differ by 2 in sum, hence the half. 0.75 and 0.25 against 0.25
    // and 0.75 differ by 1, which gives 0.5.
    return 1 - difference / 2;
}

} // namespace board
