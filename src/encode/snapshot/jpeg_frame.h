// The newest picture of a snapshot device's camera, in the size of the device's JPEGs. All devices
// scale into one frame.
#pragma once

#include "encode/snapshot/jpeg_devices.h"

/** There is no picture yet that the device has not taken. */
constexpr i32 JPEG_NOTHING_NEW = 1;

extern "C" {
i32 Jpeg_drvInitFrame();

/**
 * Scales the picture into the shared frame, which then stays locked for the caller. Answers 0, -1
 * or JPEG_NOTHING_NEW. `frameLock` comes unlocked: the camera's next picture can take a second.
 */
i32 Jpeg_drvDupGetFrame(JPEG_DEV_INFO *device, std::unique_lock<std::mutex> &frameLock);
}

namespace dsp {

/** The size of the shared frame. */
JPEG_SIZE largestSnapshot();

} // namespace dsp
