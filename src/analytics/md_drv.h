// Motion detection in the cameras' pictures.
#pragma once

#include "dsp/types.h"

extern "C" {
// While the lock is held, motion detection takes no frame of the camera.
i32 ZorMd_drvFrmDemuxLock(u32 chan);
i32 ZorMd_drvFrmDemuxUnlock(u32 chan);
}
