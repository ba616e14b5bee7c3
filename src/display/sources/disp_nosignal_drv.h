// A still picture of the host in place of a channel's source.
#pragma once

#include "dsp/display.h"

extern "C" {
i32 Disp_drvSetNoSignalDisp(u32 voDev, u32 modId, const DISP_NOSIGNAL_PRM *prm);
}

struct DISP_LAYER;

namespace dsp {

/**
 * Shows the still pictures of a device's running channels again, and the last ones of films, which
 * may pause, since nobody else sends them: a window that lay over them is gone, or they have to be
 * placed anew. Without the locks of devices and channels.
 */
void repeatStills(DISP_LAYER &layer);

} // namespace dsp
