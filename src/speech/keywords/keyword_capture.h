// Speech that the host collects in files, one for each word, speaker and day. Called by the light
// spotter, under its lock.
#pragma once

#include <cstdio>
#include <span>

#include "dsp/audio.h"

namespace dsp {

class KeywordCapture {
public:
    /** Whether the record's names may become parts of a path. */
    static bool isNamed(const SPEECH_KWS_PRM &prm);

    /** Opens the file that the record names, in place of the one before. */
    i32 open(const SPEECH_KWS_PRM &prm);
    void close();

    /** Without a file the speech is dropped. */
    void write(std::span<const u8> speech);

private:
    FILE *file_;
};

} // namespace dsp
