// The host's commands for a picture that is merged with live video. It is always the infrared
// camera's main stream that shows it, whatever camera the host names.
#pragma once

#include "dsp/encode.h"

extern "C" {
i32 Venc_CmdStartFusionPic(u32 dev, u32 sub, const VENC_FUSION_PIC *pic);
i32 Venc_CmdStopFusionPic(u32 dev); // no effect: the stream goes on
}
