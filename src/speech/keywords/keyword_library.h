// The closed keyword-spotting library with its model. Called by the light spotter, under its lock.
#pragma once

#include <span>

#include "platform/closed_library.h"
#include "soc/keyword_spotter.h"

namespace dsp {

/** Samples that the library takes at once: 256 ms. */
constexpr u32 KEYWORD_SAMPLES = 4096;

enum KeywordMode : i32 { LISTENS_FOR_WAKE_WORD, LISTENS_FOR_COMMAND };

class KeywordLibrary {
public:
    /** Goes on where an earlier start has failed. */
    i32 start(const ZORSPEECH_KWS_CONFIG &config);
    i32 configure(const ZORSPEECH_KWS_CONFIG &config);

    /** Answers as the library does. */
    i32 process(std::span<const i16, KEYWORD_SAMPLES> samples, ZORSPEECH_KWS_OUT &heard);

private:
    LibraryInstance model_;
    LibraryInstance spotter_;
};

} // namespace dsp
