// The speaker's equaliser. Playback threads and the factory's commands share it.
#pragma once

#include "dsp/audio.h"

extern "C" {
i32 Audio_drvEqInit();
i32 Audio_drvEqProcess(const void *in, void *out, u32 len); // a frame of 1,280 bytes
i32 Audio_drvEqSetAllParam(const AUDIO_EQ_PRM *setting);
}
