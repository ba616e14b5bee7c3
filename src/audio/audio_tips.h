// Spoken prompts for events.
#pragma once

#include "dsp/dsp.h"

extern "C" {
i32 Audio_drvProcTipsGetCbInfo(const DSP_CB_INFO *info);
}
