// Start of the SoC's media interface with its common memory pools.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Sys_tskCreate(u32 boardType);
i32 Sys_tskDelete(); // kept for its name
i32 Sys_tskInit();
i32 Sys_tskDeInit(); // kept for its name

i32 Sys_drvCreate(u32 boardType);
i32 Sys_drvDelete();

i32 SysHal_drvInit();
i32 SysHal_drvDeInit();
}
