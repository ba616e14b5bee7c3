// The factory's tests of microphone, speaker and equaliser. Started by its command, asked for by
// the threads.
#pragma once

#include "dsp/audio.h"

extern "C" {
// 0 for yes, -1 for no.
i32 Audio_drvTestIsAiTestMode();
i32 Audio_drvTestIsAoTestMode();
i32 Audio_drvIsEqTestMode();

/** Captured samples for the test's file; those of another channel are ignored. */
i32 Audio_drvTestAiSaveData(u32 chan, const void *data, u32 len);

i32 Audio_drvTestAiStart(const AUDIO_TEST_AI *setting);
i32 Audio_drvTestAiStop();
i32 Audio_drvTestAoStart(const AUDIO_TEST_AO *setting);
i32 Audio_drvTestAoStop();
i32 Audio_drvEqSet(const AUDIO_EQ_PRM *setting);
i32 Audio_drvEqSaveStart();
i32 Audio_drvEqSaveStop();
}
