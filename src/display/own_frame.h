// Frames that display channels keep from picture to picture.
#pragma once

#include "platform/frame.h"

namespace dsp {

/** Gives the frame this size; its memory changes only when the size does. `ddr`: memory chip. */
i32 resizeFrame(SAL_FRAME_BUF &frame, u32 width, u32 height, const char *name, u32 ddr = 0);

} // namespace dsp
