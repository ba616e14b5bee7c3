// Starts and stops display channels in their windows. Called by the host's commands.
#pragma once

#include "display/disp_dev.h"

extern "C" {
i32 Disp_drvStart(u32 voDev, DISP_START_PRM *prm);
i32 Disp_drvStop(u32 voDev, const DISP_STOP_PRM *prm);
}

namespace dsp {

/**
 * Parks a channel, and takes its last picture and its boxes off the display. Without any of the
 * display's locks.
 */
void rest(DISP_LAYER &layer, DISP_CHN &chn);

/**
 * Takes the channel's picture off the display, with its chnMutexHdl held. The output path stops
 * with it, unless another channel runs.
 */
i32 clearWindow(const DISP_CHN &chn);

} // namespace dsp
