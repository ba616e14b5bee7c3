// Where the tables of a module's state go: to the console, or into the status dump.
#pragma once

#include <cstdio>

namespace dsp {

struct TableOutput {
    FILE *file; // NULL is the console
    int headingWidth;

    /** Whole lines: each call begins one. */
    void print(const char *format, ...) const __attribute__((format(printf, 2, 3)));

    /** A title that is continued by its own first character. */
    void printHeading(const char *title) const;
};

} // namespace dsp
