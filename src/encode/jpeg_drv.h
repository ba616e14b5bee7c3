// Snapshot devices. The host starts those of cameras (jpeg_tsk): a thread for each sends the
// camera's newest picture as a JPEG. The face module hands its own pictures to a device without a
// camera:
//
//     Jpeg_drvExtraCreate(JPEG_DEV_FACE); // before streams and snapshots take all encoder paths
//     destination.quality = 95;
//     destination.virAddr[0] = buffer;
//     destination.bufLen = capacity;
//     if (Jpeg_drvEncDev(JPEG_DEV_FACE, &source, &destination) == 0)
//         length = destination.bufLen;
#pragma once

#include "dsp/encode.h"
#include "platform/frame.h"

constexpr u32 JPEG_DEV_MAX = 5;
constexpr u32 JPEG_DEV_FACE = 2; // its pictures carry the text that the host wants there
constexpr u32 JPEG_CHN_MAX = 4;  // devices that can exist at once

/** A device's channel of the SoC's encoder. */
struct JPEG_CHN_INFO;

struct JPEG_SIZE {
    u32 width;
    u32 height;
};

extern "C" {
i32 Jpeg_drvInit();
i32 Jpeg_drvDeInit();

// For the host's commands.
i32 Jpeg_drvSavePrm(u32 dev, JPEG_SNAP_PARAM *prm); // limits the quality in the record, too
i32 Jpeg_drvSetDefaultPrm(u32 dev);
u32 Jpeg_drvIsPrmSet(u32 dev); // 1 for yes
i32 Jpeg_drvSetAddInfo(u32 dev, const void *data, u32 length);
i32 Jpeg_drvStart(u32 dev); // -1 also when the camera has no channel left
i32 Jpeg_drvStop(u32 dev);

// For faces.
i32 Jpeg_drvExtraCreate(u32 dev); // from device 2 on; 0 also when it exists
/**
 * Codes an NV12 picture, given by its size, its physical addresses and one stride for both planes.
 * The destination brings quality, buffer and, in bufLen, the buffer's size, in whose place the
 * JPEG's length comes back. Without a buffer it gets the device's own.
 */
i32 Jpeg_drvEncDev(u32 dev, const SAL_FRAME_BUF *source, SAL_FRAME_BUF *destination);

// For overlays, which ask while a picture is coded: none of these takes the device's lock. The
// device must exist.
i32 Jpeg_drvGetPrm(u32 dev, JPEG_SIZE *size); // of the coded picture
i32 Jpeg_drvGetVencInport(u32 dev, u32 *inPort);
i32 Jpeg_drvGetVprocPath(u32 dev, u32 *inPort); // the same port; kept for its name

i32 Jpeg_drvGetDrvChan(u32 chan, u32 *dev);  // the device of an encoder channel; kept for its name
i32 Jpeg_drvDeleteChan(JPEG_CHN_INFO *chan); // kept for its name
}

namespace dsp {

/** After a stop: returns when the host has answered the last picture, within an event at once. */
void awaitSnapshotEvent(u32 dev);

/** Jpeg_drvEncDev for a picture that is to have no text, as one from which a face is learnt. */
i32 encodeWithoutText(u32 dev, const SAL_FRAME_BUF &source, SAL_FRAME_BUF &destination);

} // namespace dsp
