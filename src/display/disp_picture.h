// Cuts and scales pictures for display channels.
#pragma once

#include "platform/frame.h"

extern "C" {
/** The window of `src`, pixel for pixel, into the top left corner of `dst`. */
i32 Disp_halFaceCrop(const SAL_CROP *window, const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
/** Gives the frame's SoC record the window's size. */
i32 Disp_halSetCropFrameInfo(const SAL_CROP *window, SAL_FRAME_BUF *frame);
i32 Disp_halFrameScale(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
}
