// Fusion of a host's picture with live video, as an encoded stream.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Venc_CmdStartFusionPic(u32 dev, u32 reserved, void *prm);
i32 Venc_CmdStopFusionPic(u32 dev);
}
