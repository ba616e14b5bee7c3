// Copies, scales, crops, turns and mirrors frames with the graphics engine, without a touch of the
// CPU. The destination owns its memory; nothing is allocated.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

extern "C" {
/** The source's crop (0 x 0: all of it) into the whole destination, scaled when sizes differ. */
i32 HAL_bufQuickCopy(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
/** As HAL_bufQuickCopy without crop; sizes and planes come from the attached SoC records. */
i32 HAL_bufQuickCopyNT(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
/** From a picture whose rows lie 320 bytes apart; both chroma planes follow packed luma. */
i32 Dup_halRawBufCopy(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst); // kept for its name
i32 HAL_bufQuickScale(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
i32 HAL_bufQuickScaleI420(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst); // kept for its name
/** The source's crop into the destination's crop; the caller sets both. */
i32 HAL_bufQuickCropScale(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
/** Clockwise by the destination's rotate: 1, 2, 3 quarter turns. */
i32 HAL_bufQuickRotate(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
/** By the destination's rotate: 1 left and right, 2 top and bottom, 3 both. */
i32 HAL_bufQuickMirror(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst);
/** Maps the source's pixels; the caller unmaps dst->virAddr[0]. */
i32 HAL_bufFrameMap(const SAL_FRAME_BUF *src, SAL_FRAME_BUF *dst); // kept for its name
}

namespace dsp {

/** A part of a frame as a picture of its own, for operations that know no crop. */
SAL_FRAME_BUF partOf(const SAL_FRAME_BUF &frame, const SAL_CROP &part);

} // namespace dsp
