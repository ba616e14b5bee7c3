// The factory's tests, as the threads ask for them.
#pragma once

#include "dsp/types.h"

extern "C" {
// 0 for yes, -1 for no.
i32 Audio_drvTestIsAiTestMode();
i32 Audio_drvTestIsAoTestMode();
i32 Audio_drvIsEqTestMode();

/** Captured samples for the test's file; those of another channel are ignored. */
i32 Audio_drvTestAiSaveData(u32 chan, const void *data, u32 len);
}
