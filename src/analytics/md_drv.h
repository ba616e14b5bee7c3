// Motion detection in the cameras' pictures.
#pragma once

#include "dsp/types.h"

/** What streams tell about motion. */
struct MD_RET_PRM {
    float values[2];
    u32 count; // always 0
    struct {
        u32 words[4];
    } records[30];
    char type[32];
};

extern "C" {
// While the lock is held, motion detection takes no frame of the camera.
i32 ZorMd_drvFrmDemuxLock(u32 chan);
i32 ZorMd_drvFrmDemuxUnlock(u32 chan);

i32 ZorMd_drvGetMdRetPrm(MD_RET_PRM *prm);
}
