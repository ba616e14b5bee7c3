// The newest picture of each camera, for consumers that ask at their own pace instead of holding
// an out channel: the encoder's feeder, snapshots, overlays and image fusion.
//
//     LATEST_FRAME_REF ref;
//     if (FrameOut_drvGetFrame(0, &ref) == 0 && ref.frame->pts != lastTime) {
//         ...
//         FrameOut_drvPutFrame(0, &ref);
//     }
#pragma once

#include <pthread.h>

#include <atomic>

#include "dsp/types.h"
#include "vproc/dup_chan.h"
#include "vproc/latest_frame.h"

constexpr u32 FRAME_OUT_MAX_CHN = 2; // 0 the visible camera, 1 the infrared one
constexpr u32 FRAME_OUT_SLOTS = 5;

struct FRAME_OUT_SLOT {
    LATEST_FRAME_INFO info;
    SAL_FRAME_BUF frame;
};

/** Slots from uiRIdx up to uiWIdx hold pictures. Only the channel's thread changes them. */
struct FRAME_OUT_CHAN_INFO {
    u32 chan; // also the camera
    DUP_CHAN_HANDLE *dupHandle;
    pthread_t thread; // 0 until the channel is complete
    u32 rotation;     // quarter turns that set pictures upright: 1 or 3, or 0 when they come so
    std::atomic<u32> uiWIdx;
    u32 uiRIdx;
    FRAME_OUT_SLOT slots[FRAME_OUT_SLOTS];

    // Set by debug commands.
    std::atomic<u32> save; // the next picture into a file
    u32 savedCount;
    std::atomic<u32> uiDebug; // 1: the thread logs what it does
    std::atomic<u32> FpsTime; // seconds between two reports of the frame rate; 0: ten minutes
};

struct FRAME_OUT_DRV_INFO {
    std::atomic<u32> chanCount; // 0 until all are created
    FRAME_OUT_CHAN_INFO stDrvChanInfo[FRAME_OUT_MAX_CHN];
};

/** For the module's own sources. */
extern FRAME_OUT_DRV_INFO gstFrameOutDrvInfo;

extern "C" {
i32 FrameOut_drvInit();

/**
 * The same picture comes again until there is a newer one, or the camera stands still. It stays
 * unchanged until two newer ones have been taken, whether it is put back or not.
 */
i32 FrameOut_drvGetFrame(u32 chn, LATEST_FRAME_REF *ref);
i32 FrameOut_drvPutFrame(u32 chn, const LATEST_FRAME_REF *ref);

i32 FrameOut_drvSetFpsTime(u32 seconds);
}
