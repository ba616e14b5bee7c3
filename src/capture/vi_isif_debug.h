// A developer's look into the capture path: sensor registers, counters and raw frames.
#pragma once

#include "dsp/types.h"
#include "soc/memory.h"

extern "C" {
i32 VI_ISIF_GetReg(u32 chan, u32 address, u32 count); // logs the values
i32 VI_ISIF_SetReg(u32 chan, u32 address, u32 value);
i32 VI_ISIF_PrintfLowPowerStatus(); // kept for its name
i32 VI_ISIF_CatVcapFps();           // kept for its name

/** Maps the pixels of a captured frame; ended by VI_ISIF_MunmapRaw. */
i32 VI_ISIF_MMmpRaw(const SOC_VIDEO_FRAME *frame, u32 *address, u32 *size); // kept for its name
i32 VI_ISIF_MunmapRaw(u32 address, u32 size);                               // kept for its name
}
