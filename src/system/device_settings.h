// Board defaults for the parameter block. InitDspSys writes those of decoding and audio; the others
// are for hosts.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 BoardTypeParse_InitDispPrm(); // kept for its name
i32 BoardTypeParse_InitDecPrm();
i32 BoardTypeParse_InitAudPrm();
i32 BoardTypeParse_InitVencPrm(); // kept for its name
}
