// A text, spoken by the library and kept as a wave file.
#pragma once

#include <string>

#include "dsp/dsp.h"

/** Asks for the speech. It comes with an event for each piece; a short text is one. */
void speak(const std::string &text, const std::string &folder);

/** For the event STREAM_ELEMENT_TTS_DATA. */
void keepSpeech(const void *file, u32 size);
