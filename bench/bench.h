// Each subject has a source file of its own with BENCH(name) { ... }; the program runs them all.
#pragma once

#include <cstddef>
#include <functional>

#include "dsp/types.h"

namespace bench {

struct Entry {
    Entry(const char *name, void (*run)());
    const char *name;
    void (*run)();
    Entry *next = nullptr;
};

/** The best of several runs, in microseconds for one call. */
double measure(const std::function<void()> &work);

/** Prints one line: both times and how many times as fast as the other ours is. */
void compare(const char *subject, double ours, const char *other, double theirs);

} // namespace bench

#define BENCH(name)                                                                                \
    static void bench##name();                                                                     \
    static bench::Entry entry##name(#name, bench##name);                                           \
    static void bench##name()
