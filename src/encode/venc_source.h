// How pictures reach an encoder channel: bound to the frame distribution, copied out of it, or sent
// by the feeder of the device's route, which chooses between live and fused pictures.
#pragma once

#include <pthread.h>

#include <atomic>

#include "dsp/dsp.h"
#include "encode/venc_hal.h"
#include "platform/mutex.h"
#include "vproc/dup_chan.h"

struct VENC_CHN;

/** The road from a device's newest pictures to its streams; each has one feeder thread. */
struct VENC_ROUTE {
    u32 isSecondary; // of a device other than 0: no processing device, its streams scale themselves
    u32 isCreated;
    DUP_CHAN_HANDLE *dupHandle; // of boards without latest-frame outputs
    VENC_PROC_CTRL proc;
    pthread_t thread;
    SAL_MUTEX *lock;       // of all but the two below, which the feeder reads as it goes
    std::atomic<u32> mask; // bit n: stream n is routed
    std::atomic<VENC_CHN *> channels[DSP_STREAM_CNT];
};

extern "C" {
i32 Venc_drvGetDataSource(VENC_CHN *chn);
i32 Venc_drvPutDataSource(VENC_CHN *chn);

// They take the channel's lock themselves.
i32 Venc_drvStartRecvStream(VENC_CHN *chn);
i32 Venc_drvStopRecvStream(VENC_CHN *chn);

i32 Venc_drvInitDataSource(VENC_CHN *chn, VENC_ROUTE *route);
i32 Venc_drvAddToSrcRoute(VENC_CHN *chn, VENC_ROUTE *route);
i32 Venc_drvDelToSrcRoute(u32 sub, const u32 *slot, VENC_ROUTE *route);
i32 Venc_drvSendRouteFrame(VENC_ROUTE *route, const SAL_FRAME_BUF *frame);
i32 Venc_drvSwitchQueStatus(VENC_CHN *chn, VENC_ROUTE *route);
i32 Venc_drvSwitchBindStatus(VENC_CHN *chn, u32 bind); // 1 binds, 0 unbinds
i32 Venc_drvSetEncCrop(VENC_CHN *chn, const VENC_CHN_PRM *size, u32 applyFlag, u32 allowRotCrop);
i32 Venc_drvSetEncScalingAndCrop(VENC_ROUTE *route, VENC_CHN *chn);

/** Lets a stream take its pictures from the other one's camera, or from its own again. */
i32 Venc_drvSwitchVisrc(VENC_CHN *dst, VENC_CHN *src, u32 ir);
i32 Venc_drvSetSwitchViSrcPrm(VENC_CHN *chn, u32 ir);
}
