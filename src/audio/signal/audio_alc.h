// Level control, the second half of a volume.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_drvAlcInit(u32 chnNum);
}
