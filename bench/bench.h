// Each subject has a source file of its own with BENCH(Name) { ... }; the program runs them all.
#pragma once

#include <functional>

#include "dsp/types.h"

namespace bench {

struct Entry {
    Entry(const char *name, void (*run)());
    const char *name;
    void (*run)();
    Entry *next = nullptr;
};

using Work = std::function<void()>;

/**
 * Runs both in turn, so that a busy machine slows them alike, and prints one line: the best time of
 * each, and how many times as fast as the other ours is. Work that does its thing many times in one
 * call names the number.
 */
void compare(const char *subject, const Work &ours, const char *other, const Work &theirs,
             u32 times = 1);

} // namespace bench

#define BENCH(name)                                                                                \
    static void bench##name();                                                                     \
    static bench::Entry entry##name(#name, bench##name);                                           \
    static void bench##name()
