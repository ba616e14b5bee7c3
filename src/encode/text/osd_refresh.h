// Draws the text of started channels anew: for the streams by a thread, for a snapshot by the
// device that takes it.
#pragma once

#include "encode/text/osd_ctrl.h"

extern "C" {
void *TskVideoOsdRefresh(void *);

/** The encoder's input that a channel's text goes into, and what feeds that. */
i32 OSD_drvEncParamRegister(u32 osdChan, u32 *path, u32 *port);
}

namespace dsp {

/** Whether a channel's text is drawn anew: its stream runs, or its next snapshot asks for it. */
bool isTextShown(u32 osdChan);

} // namespace dsp
