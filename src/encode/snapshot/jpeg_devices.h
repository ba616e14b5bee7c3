// The snapshot devices and their channels of the SoC's encoder, as the sources of this folder share
// them. Locks are taken in this order: a device's, that of the shared frame, that of the channels.
// The text in the pictures has a lock of its own, between the last two.
#pragma once

#include <atomic>
#include <mutex>

#include "encode/jpeg_drv.h"
#include "platform/worker.h"

struct JPEG_CHN_INFO {
    u32 width; // of the pictures that go in: the encoder may turn them
    u32 height;
    u32 quality;
    u32 direction; // quarter turns

    // Switched by the debug shell.
    std::atomic<u32> saveYuv;
    std::atomic<u32> saveJpeg;
};

struct JPEG_DEV_INFO {
    u32 dev;
    std::mutex lock;     // of all below; not held while the host answers an event
    JPEG_CHN_INFO *chan; // NULL before the first use
    u8 *buffer;          // the host's bytes, then the JPEG

    // What the host wants.
    u32 isPrmSet;
    u32 width;
    u32 height;
    u32 quality;
    u32 mode; // JPEG_MODE_BURST or 0
    u32 burstCount;
    u32 burstIntervalMs;
    u32 takenCount; // in the current burst
    u32 infoLength;
    u8 info[JPEG_INFO_MAX];
    u32 codedQuality;       // lower after pictures that were too large, until the next start
    std::atomic<u64> since; // the picture that is wanted is not older (hd_gettime_us); 0: none is

    dsp::Worker thread;
    std::mutex sending; // held while the host answers an event
};

struct JPEG_DRV_CTRL {
    std::mutex chanLock; // of the mask, and of the channels' settings
    u32 chanMask;        // bit n: channel n has a device
    JPEG_CHN_INFO chan[JPEG_CHN_MAX];

    std::mutex frameLock;
    SAL_FRAME_BUF frame; // into which the cameras' pictures are scaled

    JPEG_DEV_INFO dev[JPEG_DEV_MAX];
};

extern JPEG_DRV_CTRL gstJpegDrvCtrl;
