// An older interface of tamper detection, which nobody uses: hosts come through Cd_drvCtrl.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Cd_tskInit();
i32 Cd_CmdStart(u32 chan);
i32 Cd_CmdStop(u32 chan);
i32 Cd_CmdSetPrm(u32 chan, const u32 *prm);
i32 Debug_cdSetLevel(u32 chan, u32 level);
}
