// Detection of a covered or moved camera.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Cd_drvCtrl(u32 chan, void *prm);
}
