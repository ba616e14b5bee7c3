// Draws the text of started channels anew: for a stream as it starts and then by a thread, for a
// snapshot by the device that takes it.
#pragma once

#include "encode/text/osd_ctrl.h"

struct VENC_CHN;

extern "C" {
void *TskVideoOsdRefresh(void *);

/** The encoder's input that a channel's text goes into, and what feeds that. */
i32 OSD_drvEncParamRegister(u32 osdChan, u32 *path, u32 *port);
}

namespace dsp {

/**
 * Brings a stream's text up to date before its encoder starts, which has kept what it last showed.
 * Waits for a picture of the camera where none can be had at once, at most 100 ms.
 */
void refreshFirstText(const VENC_CHN &chn);

} // namespace dsp
