// The pictures that an out channel lends. Called by the channel operations, without a lock.
#pragma once

#include "vproc/dup_hal.h"

extern "C" {
/** As DUP_askChanGetFrame: the next picture that is not old, lent until it is put back. */
i32 Dup_halGetOutChnFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame);
i32 Dup_halPutOutChnFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame);
/** Attaches the channel's first record, cleared, for a picture from elsewhere. */
i32 Dup_halFillFrame(DUP_HAL_MODULE *hal, u32 ch, SAL_FRAME_BUF *frame);
}
