// What tests do with the video-processing unit.
#pragma once

#include "dsp/types.h"

namespace board {

/**
 * Whether a path has its next picture ready, which the next pull gives, whatever is set until then.
 * Behind a pull of a camera's picture the board makes it by itself; this makes it at once. False
 * when there is none to make.
 */
bool makePictureAhead(u32 path);

} // namespace board
