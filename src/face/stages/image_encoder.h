// The JPEG encoder of the whole face module: pictures of persons, of learnt faces and of the host.
#pragma once

#include "platform/frame.h"

constexpr u32 DFR_JPEG_QUALITY = 95; // unless the debug shell sets another one

/**
 * Codes an NV12 picture, or its crop. `len` is the room in jpegBuf, then the JPEG's length; 0 after
 * a failure. A picture in ordinary memory has rows of a multiple of 4 bytes and no gap between its
 * planes.
 */
extern "C" i32 Dfr_drvImageEnc(const SAL_FRAME_BUF *frame, u8 *jpegBuf, u32 *len);
