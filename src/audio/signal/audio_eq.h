// The speaker's equaliser. Playback threads and the factory's commands share it.
#pragma once

#include "dsp/audio.h"

struct ZOR_AUDIO_CONFIG;

extern "C" {
i32 Audio_drvEqInit();
i32 Audio_drvEqProcess(const void *in, void *out, u32 len); // a frame of 1,280 bytes
i32 Audio_drvEqSetAllParam(const AUDIO_EQ_PRM *setting);
i32 Audio_drvEqSetMode(u32 mode); // a preset, 0 to 5; kept for its name
void Audio_drvEqGetAllParamInfo();

// One ZOR_EQ_KEY with its value. 1 is success.
i32 Audio_drvEqSetSingleParam(const ZOR_AUDIO_CONFIG *param); // kept for its name
i32 Audio_drvEqGetSingleParam(ZOR_AUDIO_CONFIG *param);       // kept for its name
}
