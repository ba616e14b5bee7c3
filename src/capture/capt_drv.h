// The capture driver's channels, one for each sensor: create, start, stop, standby, frames, WDR.
// Called by the capture objects (capt_tsk) and the debug shell.
#pragma once

#include <pthread.h>

#include <atomic>

#include "dsp/capture.h"
#include "platform/frame.h"
#include "platform/mutex.h"

constexpr u32 CAPT_DRV_CHN_MAX = 2; // a third camera is the USB camera, which has no record here

/** A window of the captured picture, in pixels. */
struct CAPT_WINDOW {
    u32 x;
    u32 y;
    u32 width;
    u32 height;
};

struct CAPT_DRV_CHN_INFO {
    u32 chan;
    std::atomic<u32> started;
    u32 outPort;
    u64 lastSignalTime; // milliseconds
    u32 fps;
    u32 width;
    u32 height;
    u32 wdrMode;
    SAL_MUTEX *lock; // of started, last signal, WDR mode and work status
    std::atomic<u32> workStatus;
    std::atomic<u32> softDogId; // 0 while the software watchdog does not know the channel
    CAPT_WINDOW offsetWindow;   // set by the centre offset
    u32 isAsleep;               // the sensor is in standby
    std::atomic<u32> lentFrames;
};

struct CAPT_DRV_CTRL {
    std::atomic<u32> createdCount; // a channel below it exists
    pthread_t detectThread;
    CAPT_DRV_CHN_INFO chn[CAPT_DRV_CHN_MAX];
};

struct CAPT_CREATE_PRM {
    u32 width;
    u32 height;
    u32 fps;
};

extern "C" {
i32 Capt_drvInit();
i32 Capt_drvDeInit(); // kept for its name
i32 Capt_drvCreate(u32 chan, const CAPT_CREATE_PRM *prm);
i32 Capt_drvDelete(u32 chan);
i32 Capt_drvStart(u32 chan);
i32 Capt_drvStop(u32 chan);
i32 Capt_drvStartSensor(u32 chan);
i32 Capt_drvStopSensor(u32 chan);
i32 Capt_drvGetPort(u32 chan, u32 *port);
CAPT_DRV_CTRL *Capt_drvGetDrvCtrl();

// On a channel that is not started these three answer 0 and do nothing, but a frame that was taken
// before the stop still goes back.
i32 Capt_drvGetBuffer(u32 chan, SAL_FRAME_BUF *frame);
i32 Capt_drvPutBuffer(u32 chan, SAL_FRAME_BUF *frame);
i32 Capt_drvSetPullOut(u32 chan, u32 depth);

i32 Capt_drvSetVideoWdr(u32 chan, u32 mode);
i32 Capt_drvSetVideoMirror(u32 chan, const CAPT_MIRROR_PRM *prm);
i32 Capt_drvSetCalibPara(const DFR_CALIB_PARAM *prm);
}

/** For the driver's own sources. */
extern CAPT_DRV_CTRL g_stCaptDrvCtrl;

namespace dsp {

/** Whether a capture channel was created; a refusal is logged. */
bool isCaptureCreated(u32 chan);

} // namespace dsp
