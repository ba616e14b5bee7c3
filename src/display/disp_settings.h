// How display channels and devices show their picture: turned, mirrored, cropped, asleep. Called by
// the host's commands.
#pragma once

#include "display/disp_dev.h"

extern "C" {
i32 Disp_drvInitVideoRotate(u32 voDev);
i32 Disp_drvSetVideoRotate(u32 voDev, const DISP_ROTATE_PRM *prm);
i32 Disp_drvSetVideoMirror(u32 voDev, const DISP_MIRROR_PRM *prm);
/** Exchanges the axes where the cameras' pictures are turned before they are cropped. */
i32 Disp_drvSetVideoRoi(u32 voDev, DISP_CROP_PRM *prm);
i32 Disp_drvSetVideoRegion(u32 voDev, const DISP_CROP_PRM *prm);
i32 Disp_drvSetDispPtz(u32 voDev, const u32 *dispPtz);
i32 Disp_drvSetFbe(u32 voDev, const DISP_FBE_PRM *prm);
i32 Disp_drvSetVideoOutCsc(u32 voDev, void *prm);
i32 Disp_drvSetVideoOut(u32 voDev, const u32 *standby);
}

namespace dsp {

/** The crop for a new source too; the caller holds the channel's chnMutexHdl. */
i32 cropSource(DISP_CHN &chn, const DISP_CROP_WINDOW &crop);

} // namespace dsp
