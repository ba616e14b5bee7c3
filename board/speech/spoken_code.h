// Words as the simulated board speaks and hears them: three tones in a row, of which the middle one
// tells the word.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "board/speech/window.h"
#include "dsp/types.h"

namespace board {

struct SpokenWord {
    u32 id;    // 0 the wake word, 1 to 16 commands
    i32 level; // in dB below the loudest sound; −20 is a clear word
};

/** 240 ms of 16,000 Hz. */
std::vector<i16> speakWord(const SpokenWord &word);

/** Finds words in sound that comes piece by piece. Starts as zeros; ends without a destructor. */
class WordFinder {
public:
    /** The last word that ended in these samples. */
    std::optional<SpokenWord> hear(std::span<const i16> samples);

private:
    struct Tone {
        u32 number; // 0: none
        double amplitude;
    };
    Tone findTone() const;
    std::optional<SpokenWord> addTone(const Tone &tone);

    i16 window_[windowSamples] = {};
    u32 fill_ = 0;
    Tone last_ = {};   // of the window before
    u32 empty_ = 0;    // windows without a tone in a row
    u32 current_ = 0;  // the tone that sounds
    u32 word_ = 0;     // its middle tone, once that has come
    double level_ = 0; // and the amplitude of that
    bool isBegun_ = false;
};

} // namespace board
