// Frames that display channels keep from picture to picture.
#pragma once

#include "platform/frame.h"

namespace dsp {

/** Gives the frame this size; its memory changes only when the size does. `ddr`: memory chip. */
i32 resizeFrame(SAL_FRAME_BUF &frame, u32 width, u32 height, const char *name, u32 ddr = 0);

/** Copies packed NV12 into the frame, which may be some columns and lines smaller. */
void fillFrame(const SAL_FRAME_BUF &frame, const u8 *nv12, u32 width, u32 height);

} // namespace dsp
