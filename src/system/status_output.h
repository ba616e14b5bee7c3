// Where status tables go: the console for the debug shell's "info" commands, the file of the status
// dump for the …_drvStatusInfoToFile functions.
#pragma once

#include <cstdio>

namespace dsp {

struct StatusOutput {
    FILE *file;       // NULL is the console
    int headingWidth; // narrower in files

    void print(const char *format, ...) const __attribute__((format(printf, 2, 3)));

    /** A title that is continued by its own first character. */
    void printHeading(const char *title) const;
};

} // namespace dsp
