// Supervision of the started cameras: restarts a sensor that fell silent, asks the host for a
// reboot when that does not help, and tells the software watchdog.
#pragma once

#include "dsp/types.h"
#include "system/softdog.h"

enum CaptWorkStatus : u32 {
    CAPT_WORK_NORMAL,
    CAPT_WORK_RESTARTED,
    CAPT_WORK_REBOOT,
};

extern "C" {
void *Capt_drvVideoDetectThr(void *arg);
void Capt_drvNoSingalCheck(u32 chan);
i32 Capt_drvCheckReboot(u32 chan);

// Hooks of the software watchdog.
u32 Capt_drvWorkStatus(SOFTDOG_STATUS *status);
i32 Capt_drvReset();
}
