// Pictures of the persons of a moment, and the JPEG encoder of the whole face module.
#pragma once

#include "platform/frame.h"

extern "C" {
void *Dfr_drvEncThread(void *);

/** `len` is the room in jpegBuf, then the JPEG's length; 0 when the encoder has failed. */
i32 Dfr_drvImageEnc(const SAL_FRAME_BUF *frame, u8 *jpegBuf, u32 *len);
}
