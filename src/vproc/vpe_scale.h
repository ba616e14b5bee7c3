// Scales one picture into up to five frames of different sizes with a single push.
#pragma once

#include "platform/frame.h"
#include "vproc/vpe.h"

extern "C" {
/** The first frames get what the request asks for; callers take turns. Kept for its name. */
i32 vpe_MulChnScaleFrame(const SAL_FRAME_BUF *inFrame, SAL_FRAME_BUF *const outFrames[],
                         const VPE_MUL_CHN_SCALE_PRM *request);
}
