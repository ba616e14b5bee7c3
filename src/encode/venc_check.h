// What the host asks of a stream, made into what the encoder can do.
#pragma once

#include "dsp/encode.h"
#include "encode/venc_prm.h"

extern "C" {
/** Refuses sizes that the cameras' rotation does not allow, and brings the rest into bounds. */
i32 Venc_tskCheckPrm(const ENCODER_PARAM *param, VENC_CHN_PRM *prm);

/** The size behind an ENCODER_RESOLUTION; 1080 x 1920 for any other code. */
void Venc_tskGetWHFormat(u32 resolution, u32 *width, u32 *height);
}
