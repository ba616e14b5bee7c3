// The speech engine: graphs that recognise words and voices.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Svr_DeinitEng();
}
