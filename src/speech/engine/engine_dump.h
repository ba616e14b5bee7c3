// What the speech engine gets and answers, kept in files for its developers. The debug commands of
// "dspinfo SpeehRec:" switch it on.
#pragma once

#include <cstddef>
#include <span>

#include "platform/sound.h"

namespace dsp {

struct EngineDump {
    AUDIO_DUMP words;     // speech that is searched for words
    AUDIO_DUMP sentences; // and for sentences
    AUDIO_DUMP results;
    std::atomic<u32> isWhole; // else speech is kept only while a command is awaited
};
extern EngineDump engineDump;

/** Keeps a package, if that is wanted. Called by the thread of the recognition. */
void dumpPackage(u32 kind, std::span<const std::byte> speech, bool isWoken);

/** Adds a line to a file of results, if that is wanted. */
void dumpResult(const char *name, const char *format, ...) __attribute__((format(printf, 2, 3)));

} // namespace dsp
