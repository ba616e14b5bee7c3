// Shows the pictures of a device's channels, each in its window.
#pragma once

#include "platform/frame.h"

extern "C" {
/**
 * The next picture of a channel. It is the caller's again when this returns. 0 also when it came at
 * a bad moment and was dropped. A still picture never is: it stays while the device's other channel
 * goes on.
 */
i32 Disp_halSendFrame(u32 voDev, u32 uiChan, const SAL_FRAME_BUF *frame, bool isStill = false);
}
