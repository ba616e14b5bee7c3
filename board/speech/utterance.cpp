/*
 * Splits sound into utterances by the loudness of its windows. Loud windows lengthen the current
 * utterance and feed its voice; quiet ones only add to the silence behind it. UtteranceFinder
 * keeps the unfinished utterance between calls and hands it out after 400 ms of silence, while
 * hearRecording joins everything into one.
 */
#include "board/speech/utterance.h"

#include <utility>

namespace board {
namespace {

constexpr double leastLoudness = 328; // −40 dB, as an effective value
constexpr u32 silenceAtEnd = speechRate * 400 / 1000;
constexpr u32 shortest = speechRate * 200 / 1000; // else it was only a noise

} // namespace

void Utterance::hear(std::span<const i16> window)
{
    if (energyOf(window) >= leastLoudness * leastLoudness * window.size()) {
        // A pause counts once sound follows it: 3200 samples, 960 quiet ones and a loud window
        // make 4480.
        samples += std::exchange(samplesAfter, 0) + window.size();
        voice.add(window);
    } else if (samples > 0) {
        samplesAfter += window.size();
    }
}

Utterance hearRecording(std::span<const i16> samples)
{
    Utterance utterance;
    while (!samples.empty())
        utterance.hear(takeWindow(samples));
    return utterance;
}

std::optional<Utterance> UtteranceFinder::hear(std::span<const i16> samples)
{
    std::optional<Utterance> heard;
    while (!samples.empty()) {
        current_.hear(takeWindow(samples));
        if (current_.samplesAfter < silenceAtEnd)
            continue;
        const Utterance ended = std::exchange(current_, {});
        if (ended.samples < shortest)
            continue;
        heard = ended;
        // What is left of the package comes after the end, too.
        heard->samplesAfter += samples.size();
    }
    return heard;
}

} // namespace board
