// Chooses what display channels show: a camera, a decoder, or nothing live. Called by the host's
// commands and the still picture.
#pragma once

#include "display/disp_dev.h"

extern "C" {
i32 Disp_drvSetDisp(u32 voDev, u32 inModule, const DISP_SRC_PRM *prm);

// With the channel's chnMutexHdl held.
/** Gives the channel's source back, if it has one, and clears the record. 0 or -1. */
i32 Disp_drvRelease(DISP_CHN *chn);
i32 Disp_drvPrintfAllBind(u32 voDev); // logs each channel's source
}

namespace dsp {

// For a channel with a source, with its chnMutexHdl held.
/** Makes the source ready for the channel's window; one that refuses is given back. */
i32 attachSource(DISP_CHN &chn);
i32 detachSource(DISP_CHN &chn); // for a stop: the channel keeps it

} // namespace dsp
