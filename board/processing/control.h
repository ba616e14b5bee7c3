// What tests do with the video-processing unit.
#pragma once

#include "dsp/types.h"

namespace board {

/**
 * Lets a path make its next picture now, as a device does that works ahead: the next pull gives it,
 * whatever is set until then. False when there is none to make.
 */
bool makePictureAhead(u32 path);

} // namespace board
