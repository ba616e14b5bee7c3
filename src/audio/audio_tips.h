// Spoken prompts for events that keep coming; the debug shell switches them on.
#pragma once

#include "dsp/dsp.h"

extern "C" {
/** Counts an event; on whatever thread sends it to the host. */
i32 Audio_drvProcTipsGetCbInfo(const DSP_CB_INFO *info);

/** 0 for motion, 1 found faces, 2 recognised people, 3 all of them. */
i32 Audio_drvProcSetTips(u32 tipsType, u32 enable);
}
