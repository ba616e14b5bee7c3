// Chooses what display channels show: a camera, a decoder, or nothing live. Called by the host's
// commands and the still picture.
#pragma once

#include "display/disp_dev.h"

/** What has become of the source that a channel had. */
enum DISP_LAST_SOURCE : u32 {
    DISP_LAST_SOURCE_KEPT = 0,
    DISP_LAST_SOURCE_RELEASED = 1, // or there was none
    DISP_LAST_SOURCE_FAILED = 2,
};

extern "C" {
i32 Disp_drvSetDisp(u32 voDev, u32 inModule, const DISP_SRC_PRM *prm);

// With the channel's chnMutexHdl held.
/**
 * Gives the channel's source back, if it has one, and clears the record; only its camera's out
 * channel stays with it. 0 or -1.
 */
i32 Disp_drvRelease(DISP_CHN *chn);
/** Keeps a source that is asked for again, with a new `alg`; gives back any other. */
DISP_LAST_SOURCE Disp_drvProcLast(DISP_CHN *chn, u32 addr, u32 alg, u32 inModule);

// The same for whoever shows a decoder by himself: get it for a channel without a source, then
// pause it and let it go on while the channel runs.
DISP_LAST_SOURCE Disp_drvProcLastVdec(DISP_CHN *chn, u32 vdecIdx, u32 alg); // kept for its name
i32 Disp_drvGetHandleVdec(DISP_CHN *chn, u32 vdecIdx);                      // kept for its name
i32 Disp_drvStopCheckInModuleVdec(DISP_CHN *chn);                           // kept for its name
i32 Disp_drvStartCheckInModuleVdec(DISP_CHN *chn);                          // kept for its name

i32 Disp_drvPrintfAllBind(u32 voDev); // logs each channel's source
}

namespace dsp {

// For a channel with a source, with its chnMutexHdl held.
i32 attachSource(DISP_CHN &chn); // makes it ready for the channel's window
i32 detachSource(DISP_CHN &chn); // for a stop: the channel keeps it

} // namespace dsp
