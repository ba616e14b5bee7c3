// Motion detection in the cameras' pictures.
#pragma once

#include "dsp/types.h"

enum MD_ALG_TYPE : u32 { MD_ALG_SENSOR = 1, MD_ALG_SMD = 2, MD_ALG_MTD = 3 };

/** What the sensor's own detection says of a camera, as far as others ask for it. */
struct MD_SENSOR_INFO {
    u32 level;
    u32 result;
};

struct MTD_ALG_CTX {
    u32 level; // 0 the most sensitive, to 6
};

/** Detection in a camera's pictures, as far as others ask for it. */
struct MD_DEV_INFO {
    u32 enable;
    MTD_ALG_CTX *alg; // NULL until the first level or start
    u32 result;       // blocks that moved in the newest picture
};

struct MD_DRV_CTRL {
    u32 algType; // MD_ALG_TYPE
    MD_SENSOR_INFO sensor[2];
    MD_DEV_INFO dev[2];
    i32 dayOrNight; // 0 night
};

extern "C" {
MD_DRV_CTRL *Mtd_drvGetDrvCtrl();

// While the lock is held, motion detection takes no frame of the camera.
i32 ZorMd_drvFrmDemuxLock(u32 chan);
i32 ZorMd_drvFrmDemuxUnlock(u32 chan);
}
