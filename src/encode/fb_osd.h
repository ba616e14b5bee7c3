// The on-screen debug overlay.
#pragma once

#include "dsp/types.h"

extern "C" {
void FbOsdGetCbFuncInfo(void *data, u32 type);
}
