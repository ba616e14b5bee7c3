// Memory of the rings between host and library, as far as the host did not bring its own.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Allocates each ring that has a length and no address. 0 or -1. */
i32 System_commonDspShareBuffInit();
}
