// Which modules a board starts, and in which order.
#pragma once

#include "dsp/types.h"

extern "C" {
// The steps of HOST_CMD_DSP_INIT; 0 or -1.
i32 System_commonPlatSysInit(u32 boardType);
i32 System_commonDspSysInit();
i32 System_commonDspAiInit();
i32 System_commonDevInit();

// For hosts that start a module by itself; the library never stops one.
i32 System_commonMicroAlgInit();
i32 System_commonAudioInit();
i32 System_commonMicroAlgDeInit();
i32 System_commonAudioDeInit();
i32 System_commonVideoDeInit();
i32 System_commonSysDeInit();
i32 System_commonDeInit();
}
