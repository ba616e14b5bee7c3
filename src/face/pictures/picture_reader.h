// Reads the host's pictures, and prepares them for the engine. Each answers 0, or -1 with the
// buffer's code set.
#pragma once

#include "face/pictures/bm_buffer.h"

extern "C" {
// On the decoding thread: into the buffer's frame.
i32 Dfr_ImageGetPicBmInfo(BmBufInfo *buf);
i32 Dfr_ImageGetCompPicBmInfo(BmBufInfo *buf);

/**
 * On the modelling thread: turns the picture, finds the face, cuts the picture to it, and makes the
 * file that the host gets back. frames[0] is what the engine is to learn.
 */
i32 Dfr_ImageFacePreProcess(BmBufInfo *buf);
}
