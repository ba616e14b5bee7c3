// While pictures are fused, displays show these.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

struct DISP_CHN;

extern "C" {
i32 Disp_drvEifIsStarted(const DISP_CHN *chn); // dsp::isFusing() with 0 for yes, else -1

/** The newest fused picture in the channel's size; -1 when there is none. It stays the channel's.
 */
i32 Disp_drvGetEifData(DISP_CHN *chn, SAL_FRAME_BUF *frame);
/** Shows the caller's own fused picture on channel 0 of device 0, while pictures are fused. */
i32 Disp_drvSendEifData(const SAL_FRAME_BUF *frame); // kept for its name

// Without effect.
i32 Disp_drvStartEifJob();  // kept for its name
i32 Disp_drvEndEifJob();    // kept for its name
i32 Disp_drvSetJobPrm(u32); // kept for its name
}
