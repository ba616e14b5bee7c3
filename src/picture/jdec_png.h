// PNG pictures to NV12, for the picture decoder.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

extern "C" {
i32 Jdec_drvPngParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight);
i32 Jdec_drvSoftPngProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);
}
