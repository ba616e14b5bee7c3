// Keyword spotting.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_kwsSetSupport();
}
