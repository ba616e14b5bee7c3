// Fits NV12 pictures into the frames of picture modelling.
#pragma once

#include "face/dfr_buffer.h"

extern "C" {
/** Reduces a picture without gaps to BM_FRAME_SIDE. -1: `dst` holds nothing of use. */
i32 Dfr_ImageDownSample(u32 width, u32 height, u32 *outWidth, u32 *outHeight, const u8 *src,
                        u8 *dst);
}

namespace dsp {

/** The size at which the longer side is BM_FRAME_SIDE, in multiples of 4. */
DFR_SIZE fullSize(u32 width, u32 height);

/** Reduces a picture to a size, which becomes the other frame's. -1: that holds nothing of use. */
i32 reducePicture(const SAL_FRAME_BUF &from, SAL_FRAME_BUF &to, DFR_SIZE size);

/** Copies a part of a picture to the left top corner of another, whose size stays. */
void copyPart(const SAL_FRAME_BUF &from, const SAL_CROP &part, SAL_FRAME_BUF &to);

} // namespace dsp
