// Automatic gain control, the first half of a volume.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_drvAgcInit(u32 chnNum);
}
