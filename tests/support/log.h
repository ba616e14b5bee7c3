// What the library has told the device's log service: its error lines, unless a test has set
// another record level.
#pragma once

#include <string_view>

#include "dsp/types.h"

namespace test {

/** How many lines contain a text. */
u32 logged(std::string_view text);

} // namespace test
