// Speaks a text again and again, for the debug shell.
#pragma once

#include "dsp/types.h"

extern "C" {
/** While it runs only the interval changes. Without a text (NULL) it speaks one of its own. */
i32 Audio_drvTtsConverTest(u32 enable, u32 intervalSec, const char *text);
}
