// What the speech engine has heard: words go to the host, voices to the module of voiceprints.
// Called by the graph framework on its own threads.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Takes a result of SOC_NODE_SPEECH or SOC_NODE_RECORDING. */
i32 QRN_OutDataCallback_svr(u32 node, u32 user, void *output, u32, u32, u32);
}
