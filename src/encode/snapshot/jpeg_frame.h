// The newest picture of a snapshot device's camera, in the size of the device's JPEGs. All devices
// scale into one frame.
#pragma once

#include "encode/snapshot/jpeg_devices.h"
#include "vproc/shared_channel.h"

/** There is no picture yet that the device has not taken. */
constexpr i32 JPEG_NOTHING_NEW = 1;

extern "C" {
i32 Jpeg_drvInitFrame();

/**
 * Scales a picture into the shared frame, whose lock the caller holds: the next one of the camera's
 * shared channel or, without that, the newest one. Answers 0, -1 or JPEG_NOTHING_NEW.
 */
i32 Jpeg_drvDupGetFrame(const JPEG_DEV_INFO *device, const dsp::SharedPicture *next);
}

namespace dsp {

/** The size of the shared frame. */
JPEG_SIZE largestSnapshot();

} // namespace dsp
