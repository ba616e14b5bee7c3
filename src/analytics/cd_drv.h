// Detection of a covered or moved camera.
#pragma once

#include "dsp/types.h"

/** A camera's detection, as far as others ask for it. */
struct CD_DEV_INFO {
    u32 enable; // 1 while it runs
};

struct CD_DRV_CTRL {
    u32 start; // always 0
    CD_DEV_INFO dev[2];
};

extern "C" {
CD_DRV_CTRL *Cd_drvGetDrvCtrl();
i32 Cd_drvCtrl(u32 chan, void *prm);
}
