// Display devices: start-up, and the sources of their channels.
#pragma once

#include "dsp/display.h"

extern "C" {
i32 Disp_tskModuleInit();
i32 Disp_tskCheckDevIllegal(u32 dev); // 0 when the device exists
i32 Disp_tskInit(u32 dev);
i32 Disp_tskDeInit(u32 dev); // its opposite, while all channels run; kept for its name

i32 Disp_tskSetViDisp(u32 dev, const DISP_SRC_PRM *prm);
i32 Disp_tskSetVdecDisp(u32 dev, const DISP_SRC_PRM *prm);
i32 Disp_tskSetNosignalDisp(u32 dev, const DISP_NOSIGNAL_PRM *prm);

const char *Disp_tskGetFuncitonList();
}
