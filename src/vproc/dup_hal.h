// The video-processing units behind frame distribution.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Dup_halSetWdrMode(u32 chan, u32 wdrMode); // VI_WDR_LINEAR or VI_WDR_SHDR
}
