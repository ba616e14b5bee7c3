// Scales a decoded picture to a wanted size with its aspect kept, and fills the rest with white.
// Used by the face module's picture-scaling command, in the order of the functions.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

extern "C" {
/** Allocates both frames for the life of the process: call it until it has succeeded once. */
i32 imageScaleBuffInit(SAL_FRAME_BUF *pInFrame, SAL_FRAME_BUF *pOutFrame);
i32 imageScaleNV12Pre(const SAL_FRAME_BUF *pSrcFrame, SAL_FRAME_BUF *pDstFrame, u32 dstW, u32 dstH);
i32 imageJpegScaleProc(const SAL_FRAME_BUF *pSrcFrame, const SAL_FRAME_BUF *pDstFrame);
i32 imageScaleNV12Padding(const SAL_FRAME_BUF *pScaledFrame, SAL_FRAME_BUF *pTargetFrame, u32 dstW,
                          u32 dstH);
}
