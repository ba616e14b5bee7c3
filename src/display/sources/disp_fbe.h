// Brightens the widest face in the pictures of display device 0.
#pragma once

#include "platform/frame.h"

extern "C" {
/** 0 once the enhancement runs; the first call starts it for pictures of this size. */
i32 Disp_drvFbeCheck(u32 voDev, u32 width, u32 height);
i32 Disp_drvFbeSetPrm(u32 voDev, u32 white, u32 fill); // levels, 0 to 10
/** Ends it: the next check starts a new one, with the first levels. */
i32 Disp_drvFbeDestroy(u32 voDev);
/** Changes the picture in place; `roi` is the face in it. */
i32 Disp_drvFbeProcess(u32 voDev, SAL_FRAME_BUF *frame, const NORM_RECT *roi);

/** Whatever faces there are, the region is w x h of the picture from its top left corner. */
i32 Disp_drvFbeSetDebugRoi(u32 enable, float w, float h);
}
