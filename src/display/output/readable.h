// Cameras are shown like a mirror, but what somebody reads must not be: an output that mirrors gets
// it turned over already. Called for decoded and still pictures, and by the thermal view.
#pragma once

#include "display/disp_dev.h"

namespace dsp {

/** Whether an output makes mirror images: along both sides is a turn. Without layerMutexHdl. */
bool isMirrored(u32 voDev);

/** As Disp_halSendFrame, with the channel's chnMutexHdl held. */
i32 sendReadable(DISP_CHN &chn, const SAL_FRAME_BUF &frame, bool isStill = false);

} // namespace dsp
