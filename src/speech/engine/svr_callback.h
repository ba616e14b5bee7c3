// What the speech engine has heard: words go to the host, voices to the module of voiceprints.
#pragma once

#include "dsp/audio.h"

extern "C" {
/** Takes the results of both graphs, on threads of the graph framework. */
i32 QRN_OutDataCallback_svr(u32 node, u32 user, void *output, u32, u32, u32);

/** Tells the host of a word, or that none has come. `event` is one of SPEECH_RECOG_EVENT. */
i32 Audio_LasrCallBack(u32 event);
}
