// Writes what a display shows into files, once the debug shell has asked for it.
#pragma once

#include "platform/frame.h"

extern "C" {
i32 Disp_drvSaveFrame(const SAL_FRAME_BUF *frame, u32 voDev);
/** Kept for its name. */
i32 Disp_drvSaveEifFrame(const SAL_FRAME_BUF *frame, u32 voDev); // a fused picture, asked or not
}

namespace dsp {

/** Writes a device's next picture, or with `goesOn` each one until `enable` is 0. */
void dumpDisplay(u32 voDev, bool enable, bool goesOn);

} // namespace dsp
