// Where picture files are decoded: one buffer for modelling and conversion.
#pragma once

#include <mutex>

#include "platform/frame.h"

/** The lock is held from decoding until the picture is used, but never while a host is called. */
struct BM_DECODE_BUFFER {
    std::mutex lock;
    u8 *data;
    u32 size;
    u32 maxPix; // of the largest picture
};
extern BM_DECODE_BUFFER g_bmDecode;

extern "C" {
/** With the lock: makes the buffer, unless it stands. */
i32 Dfr_ImageDecBufInit();

/** Decodes a picture file into a frame, whose memory has room for BM_FRAME_SIDE. */
i32 Dfr_drvImageDec(const u8 *picture, u32 length, SAL_FRAME_BUF *frame);
}
