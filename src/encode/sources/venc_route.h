// The road from a camera's newest pictures to its streams. One feeder thread for each camera takes
// them from the latest-frame outputs, from image fusion or from the frame distribution.
#pragma once

#include <atomic>

#include "dsp/dsp.h"
#include "encode/venc_hal.h"
#include "platform/mutex.h"
#include "platform/worker.h"
#include "vproc/dup_chan.h"

struct VENC_CHN;

struct VENC_ROUTE {
    u32 isSecondary; // of a camera other than the first: its encoders scale the pictures themselves
    std::atomic<u32> isCreated;
    DUP_CHAN_HANDLE *dupHandle; // on boards without latest-frame outputs
    VENC_PROC_CTRL proc;
    dsp::Worker thread;
    SAL_MUTEX *lock;       // of all the above
    std::atomic<u32> mask; // bit n: stream n is routed
    std::atomic<VENC_CHN *> channels[DSP_STREAM_CNT];
};

extern "C" {
i32 Venc_drvInitDataSource(VENC_CHN *chn, VENC_ROUTE *route);
i32 Venc_drvAddToSrcRoute(VENC_CHN *chn, VENC_ROUTE *route);
i32 Venc_drvDelToSrcRoute(u32 sub, const u32 *slot, VENC_ROUTE *route);
i32 Venc_drvSendRouteFrame(VENC_ROUTE *route, const SAL_FRAME_BUF *frame);
}
