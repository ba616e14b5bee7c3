// The queues, buffers and threads of the face pipeline. Made by the first start.
#pragma once

#include "dsp/types.h"

extern "C" void Dfr_drvBufQueInit(); // ends the process when there is no memory

namespace dsp {

/** Each once; a later call goes on where one has failed. */
i32 startFaceThreads();

} // namespace dsp
