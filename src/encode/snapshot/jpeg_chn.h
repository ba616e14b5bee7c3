// A snapshot device's channel of the SoC's encoder: taken with the device's first use, and kept.
// Called under the device's lock.
#pragma once

#include "encode/snapshot/jpeg_devices.h"

extern "C" {
i32 Jpeg_drvCreateChan(JPEG_DEV_INFO *device);

/**
 * Codes an NV12 picture with the quality that it carries, and with the device's text if it is to
 * have that. `length` is the buffer's size before the call, the JPEG's after it.
 */
i32 Jpeg_drvEncOnePic(const JPEG_DEV_INFO *device, const SAL_FRAME_BUF *picture, u8 *buffer,
                      u32 *length, bool hasText = true);
}

namespace dsp {

/** In quarter turns: how the encoder sets the pictures of a device upright. */
u32 snapshotTurn(u32 dev);

} // namespace dsp
