// Finds the face in a picture from which it is to be learnt.
#pragma once

#include "face/pictures/bm_buffer.h"

extern "C" {
/**
 * Afterwards frames[0] is the picture in which there is a face, and `answer` says where. The debug
 * shell decides whether other sizes and turns are tried, too. -1 with the buffer's code set.
 */
i32 Dfr_ImageFaceDetect(BmBufInfo *buf);
}

namespace dsp {

/** Draws the buffer's frame into frames[0], turned by quarters. */
i32 turnPicture(BmBufInfo &buf, u32 turns, const char *step);

} // namespace dsp
