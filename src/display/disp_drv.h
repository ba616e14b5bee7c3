// Settings of display devices and their channels.
#pragma once

#include "dsp/display.h"

/** A channel of a display device, as far as others ask for it. */
struct DISP_CHN {
    u32 rotate; // clockwise quarter turns from the upright picture to the panel
};

extern "C" {
DISP_CHN *Disp_drvGetDevChn(u32 voDev, u32 uiChan); // NULL: there is none

i32 Disp_drvStart(u32 dev, void *prm);
i32 Disp_drvStop(u32 dev, void *prm);
i32 Disp_drvSetVideoRoi(u32 dev, DISP_CROP_PRM *prm);
i32 Disp_drvSetVideoRegion(u32 dev, DISP_CROP_PRM *prm);
i32 Disp_drvSetVideoRotate(u32 dev, void *prm);
i32 Disp_drvSetVideoMirror(u32 dev, DISP_MIRROR_PRM *prm);
i32 Disp_drvDrawCorner(u32 dev, void *prm);
i32 Disp_drvSetVideoOutCsc(u32 dev, void *prm);
i32 Disp_drvSetVideoOut(u32 dev, void *prm);
i32 Disp_drvSetDispPtz(u32 dev, void *prm);
i32 Disp_drvSetFbe(u32 dev, void *prm);
i32 Disp_drvSetThermoPrm(u32 dev, void *prm);
}
