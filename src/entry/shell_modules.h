// The modules that the debug shell reaches. Read by the shell and by the status dump.
#pragma once

#include <cstdio>
#include <span>

#include "dsp/types.h"

namespace dsp {

struct ShellModule {
    const char *keyword;
    i32 (*process)(char *command);
    void (*printHelp)();
    const char *(*listKeywords)();             // may answer NULL
    void (*writeStatus)(FILE *file) = nullptr; // of the modules in STATUS_ORDER
};

extern const std::span<const ShellModule> SHELL_MODULES; // in the order of the greeting
extern const std::span<const ShellModule *const> HELP_ORDER;
extern const std::span<const ShellModule *const> STATUS_ORDER;

} // namespace dsp
