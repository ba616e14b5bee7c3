// The software watchdog: modules with long-lived work register a probe and a reset action; the host
// calls SoftDog_tskProc at its own pace.
#pragma once

#include <cstddef>

#include "dsp/types.h"

struct SOFTDOG_STATUS {
    u32 taskId;
    u32 length;      // of the report, set by the probe
    char text[1024]; // the report
};
static_assert(sizeof(SOFTDOG_STATUS) == 1032);

enum SOFTDOG_ANSWER : u32 {
    SOFTDOG_HEALTHY = 0, // and every other number
    SOFTDOG_RESET = 1,   // unhealthy, to be reset
    SOFTDOG_ALARM = 2,   // unhealthy, only reported
};

struct SOFTDOG_TASK {
    u32 taskId; // written by the watchdog
    char name[8];
    u32 (*getTskStatus)(SOFTDOG_STATUS *status);
    i32 (*tskReset)();
};

extern "C" {
i32 SoftDog_tskRegister(SOFTDOG_TASK *task);
i32 SoftDog_tskUnRegister(u32 taskId);
i32 SoftDog_tskCallback(const SOFTDOG_STATUS *status);
}
