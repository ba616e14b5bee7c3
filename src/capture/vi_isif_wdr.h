// The switch of a camera between one and two exposures for each picture, for vi_frame.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 VI_ISIF_SetWDRMod(u32 chan, u32 wdrMode); // VI_WDR_LINEAR or VI_WDR_SHDR
}
