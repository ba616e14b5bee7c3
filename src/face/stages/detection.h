// Seeks the faces of each moment and tells them to the host.
#pragma once

#include "dsp/face.h"

struct DfrBuffer;

extern "C" {
void *Dfr_drvMainFdThread(void *);
void *Dfr_drvCallBackFdThread(void *);

/** The faces of the camera that seeks them, for the host. */
i32 Dfr_drvFdTransInfo(const DfrBuffer *buf, DFR_FD_RESULT *record);
}
