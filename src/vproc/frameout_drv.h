// The newest picture of each camera, for consumers that ask at their own pace instead of holding
// an out channel: the encoder's feeder, snapshots, overlays and image fusion.
//
//     LATEST_FRAME_REF ref;
//     if (FrameOut_drvGetFrame(0, &ref) == 0 && ref.frame->frameNum != lastNumber) {
//         ...
//         FrameOut_drvPutFrame(0, &ref);
//     }
#pragma once

#include "dsp/types.h"
#include "vproc/latest_frame.h"

extern "C" {
i32 FrameOut_drvInit();

/**
 * Channel 0 is the visible camera, 1 the infrared one. The same picture comes again until there is
 * a newer one; it stays unchanged until two newer ones have been taken.
 */
i32 FrameOut_drvGetFrame(u32 chn, LATEST_FRAME_REF *ref);
i32 FrameOut_drvPutFrame(u32 chn, const LATEST_FRAME_REF *ref);

/** How often the frame rate is logged; 0: every ten minutes. */
i32 FrameOut_drvSetFpsTime(u32 seconds);

i32 FrameOut_drvProcProcess(char *text);
void FrameOut_drvHelpInfo();
const char *FrameOut_tskGetFuncitonList();
}
