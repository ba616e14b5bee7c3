// Past capture into the picture chain: fill light, infrared-cut filter, ISP keys, 2D-code mode. For
// the host's commands, the debug shell, image fusion and analytics.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Capt_drvLightCtrl(u32 chan, u32 reserved, u32 level);
i32 Capt_drvPrintfLowPowerStatus();
i32 Capt_drvIcrCtrl(u32 chan, i32 state);
i32 Capt_drvGetIcrStatus();
i32 Capt_drvIspSetPrm(u32 chan, i32 key, i32 value);
i32 Capt_drvIspGetPrm(u32 chan, u32 key, u32 *value);
i32 Catp_drvSetQrModel(u32 chan, u32 on);
i32 Capt_drvGetIrsensorFlag(); // 1 while the infrared camera captures, else 0; -1 without one
}
