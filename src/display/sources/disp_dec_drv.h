// Decoded pictures on the display. Called by disp_source and the channel's thread, with the
// channel's chnMutexHdl held.
#pragma once

#include "display/disp_dev.h"

extern "C" {
/** Puts a handle of the decoder into the channel's source record, with its createFlags. */
i32 Disp_drvAskHandleVdec(DISP_CHN *chn, u32 vdecIdx);
i32 Disp_drvPutVdec(DISP_CHN *chn); // gives it back; the record has none any more
/** Gives back the picture that the channel keeps for dsp::repeatStills. */
i32 Disp_drvForgetVdec(DISP_CHN *chn);
i32 Disp_drvSetChnVdec(DISP_CHN *chn); // asks for pictures of the window's size
i32 Disp_halBindVdec(DISP_CHN *chn);
i32 Disp_halUnBindVdec(DISP_CHN *chn);

/** One picture; DUP_NOTHING_YET when there was none. */
i32 Disp_drvModeProcessVdec(DISP_CHN *chn);
}
