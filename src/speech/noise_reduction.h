// Each recogniser has a noise reduction of its own, which audio/ makes. No sound runs through it
// yet.
#pragma once

#include "platform/closed_library.h"

namespace dsp {

/** Makes it, in place of the one that is there; false when it is refused. No start needs it. */
bool makeNoiseReduction(LibraryInstance &instance, const char *tag);

} // namespace dsp
