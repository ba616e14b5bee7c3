// What the host sets for faces, and what it asks about them.
#pragma once

#include "dsp/face.h"

struct DFR_IN_PROP;

extern "C" {
i32 Dfr_drvCurInPropCopy(DFR_IN_PROP *prop); // as they are now
i32 Dfr_drvSetJencDev(i32 dev);              // the first one stays
i32 Dfr_drvGetFrVersion(u32 chan, DfrFrVersion *pstFrVersion);
}
