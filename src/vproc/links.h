// What image fusion tells and asks the folders above it; entry/links.cpp passes it on.
#pragma once

#include "dsp/types.h"

namespace dsp {

/** Encoder and displays wait for fused pictures from now on. They keep the host's word. */
void startFusionJobs(u32 jobPrm);

/** Encoder and displays show live pictures again. */
void endFusionJobs();

/** Whether a library tells photos from people, by the pictures of both cameras. */
bool isLivenessByLibrary();

} // namespace dsp
