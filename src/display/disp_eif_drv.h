// While image fusion runs its job, displays show the fused pictures. Fusion starts and ends the job
// here.
#pragma once

#include <atomic>

#include "dsp/types.h"
#include "platform/frame.h"

struct DISP_CHN;

struct DISP_EIF_INFO {
    std::atomic<u32> started; // 1 while the job runs
    std::atomic<u32> jobPrm;  // kept for fusion
};

extern "C" {
extern DISP_EIF_INFO gDispEifInfo;

i32 Disp_drvStartEifJob();
i32 Disp_drvEndEifJob();
i32 Disp_drvSetJobPrm(u32 prm);

i32 Disp_drvEifIsStarted(const DISP_CHN *chn); // 0 while the job runs, else -1

/** The newest fused picture in the channel's size; -1 when there is none. It stays the channel's.
 */
i32 Disp_drvGetEifData(DISP_CHN *chn, SAL_FRAME_BUF *frame);
/** Shows the caller's own fused picture on channel 0 of device 0, while the job runs. */
i32 Disp_drvSendEifData(const SAL_FRAME_BUF *frame); // kept for its name
}
