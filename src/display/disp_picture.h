// Makes, cuts and scales pictures for displays.
#pragma once

#include "platform/frame.h"

extern "C" {
/** Gives a frame, whose width and height are set, a black picture. */
i32 Disp_halGetVideoFrameBuf(SAL_FRAME_BUF *frame);
i32 Disp_halClearFrameBuf(const SAL_FRAME_BUF *frame); // paints it black
/** The window of `src`, pixel for pixel, into the top left corner of `dst`. */
i32 Disp_halFaceCrop(const SAL_CROP *window, const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
/** Gives the frame's SoC record the window's size. */
i32 Disp_halSetCropFrameInfo(const SAL_CROP *window, SAL_FRAME_BUF *frame); // kept for its name
i32 Disp_halFrameScale(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
}
