// The pictures that an out channel lends. Called by the channel operations, without a lock.
#pragma once

#include "vproc/dup_hal.h"

extern "C" {
/** The next picture, lent until it is put back: 0, -1 or DUP_NOTHING_YET. */
i32 Dup_halGetOutChnFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame);
i32 Dup_halPutOutChnFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame);
/** Attaches the channel's first record, cleared, for a picture from elsewhere. */
i32 Dup_halFillFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame);
}
