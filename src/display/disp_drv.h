// Starts and stops display channels in their windows. Called by the host's commands.
#pragma once

#include "display/disp_dev.h"

extern "C" {
i32 Disp_drvStart(u32 voDev, DISP_START_PRM *prm);
i32 Disp_drvStop(u32 voDev, const DISP_STOP_PRM *prm);
}

namespace dsp {

/**
 * Parks a channel with its source, and takes its last picture and its boxes off the display. -1
 * when the source goes on. Without the locks of devices and channels.
 */
i32 rest(DISP_DEV &dev, DISP_CHN &chn);

/**
 * Takes the channel's picture off the display, with its chnMutexHdl held. The output path stops
 * with it, unless another channel runs.
 */
i32 clearWindow(const DISP_CHN &chn);

// With the device's layerMutexHdl held. What is black then, live pictures fill by themselves, and
// still ones when they are repeated.
void blacken(DISP_DEV &dev);      // all windows
void placeWindows(DISP_DEV &dev); // anew, since the output mirrors another way

} // namespace dsp
