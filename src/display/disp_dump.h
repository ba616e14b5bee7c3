// Writes what a display shows into files, once the debug shell has asked for it.
#pragma once

#include "platform/frame.h"

extern "C" {
i32 Disp_drvSaveFrame(const SAL_FRAME_BUF *frame, u32 voDev);
}
