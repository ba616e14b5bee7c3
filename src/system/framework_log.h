// The graph framework's own log, which each engine can switch for its instance. Used by the debug
// commands of faces and speech.
#pragma once

#include <span>

#include "dsp/types.h"

namespace dsp {

struct FrameworkLog {
    u32 level; // 0 to 6
    u32 isOn;
    u32 type;    // 0 console, 1 file
    u32 modules; // which of the engine's texts
};

/** `modules` are the engine's lists of what may speak. -1 (logged) for a choice that is none. */
i32 setFrameworkLog(u32 framework, const FrameworkLog &log, std::span<const char *const> modules);

} // namespace dsp
