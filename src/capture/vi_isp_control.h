// Single keys and small controls of a channel's image processor, for host, fusion, face
// recognition, 2D codes and sensor standby.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 VI_ISP_PrivateSetPrm(u32 chan, u32 key, u32 value); // ISP_KEY
i32 VI_ISP_PrivateGetPrm(u32 chan, u32 key, u32 *value);
i32 VI_ISP_PlatformSetPrm(u32 chan, u32 key, u32 value);
i32 VI_ISP_PlatformGetPrm(u32 chan, u32 key, u32 *value);

i32 VI_ISP_SetAe(u32 chan, u32 on);
i32 VI_ISP_SetPrmForQr(u32 chan, u32 on);
i32 VI_ISP_SendHdr(u32 chan, u32 *wdrMode); // kept for its name
i32 VI_ISP_SetFocusParam();                 // kept for its name
i32 VI_ISP_SetSmartIr(u32 chan, u32 on);
i32 VI_ISP_Enable(u32 chan);
i32 VI_ISP_Disable(u32 chan);

i32 VI_ISP_GetGain(u32 chan); // -1 when it cannot be read, as the next two
i32 VI_ISP_GetSharp(u32 chan);
i32 VI_ISP_GetEifStatus(u32 chan); // kept for its name
u32 VI_ISP_GetAfType(u32 chan);    // kept for its name
}
