// Brightens the widest face in the pictures of display device 0.
#pragma once

#include "platform/frame.h"

extern "C" {
/** Whatever faces there are, the region is w x h of the picture from its top left corner. */
i32 Disp_drvFbeSetDebugRoi(u32 enable, float w, float h);
}
