// Rectangles of faces and pictures.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

extern "C" {
/** The greatest common divisor, -1 when a number is 0. */
i32 SAL_calMaxComDivisor(u32 a, u32 b);

/**
 * A crop around a face whose size is a multiple of ratioW x ratioH, at least minMul times. It lies
 * inside the picture; when the picture is too small, it is the whole picture and the result is -1.
 */
i32 SAL_calCropRectWithRatio(u32 srcW, u32 srcH, u32 ratioW, u32 ratioH, u32 minMul, u32 align,
                             const NORM_RECT *face, SAL_CROP *crop);

/** Moves a rectangle back into the picture; its size stays. */
i32 SAL_checkPosInRect(NORM_RECT *rect);
}
