// Utterances as the simulated board hears them: from the first loud window to the last one before
// silence.
#pragma once

#include <optional>
#include <span>

#include "board/speech/voice_model.h"
#include "board/speech/window.h"
#include "dsp/types.h"

namespace board {

struct Utterance {
    u32 samples = 0; // 0: nobody has spoken yet
    u32 samplesAfter = 0;
    VoiceEnergy voice;

    /** Goes on with a window. */
    void hear(std::span<const i16> window);

    /** Long enough to know the voice by it. */
    bool isLong() const { return samples >= speechRate * 800 / 1000; }
};

/** A whole recording as one utterance, whatever the pauses in it. */
Utterance hearRecording(std::span<const i16> samples);

/** Finds utterances in sound that comes in packages of up to 400 ms. */
class UtteranceFinder {
public:
    /** The one that turns out to be over in this package, with what comes after it there. */
    std::optional<Utterance> hear(std::span<const i16> samples);

private:
    Utterance current_;
};

} // namespace board
