// Detection of a covered or turned camera. Called by the host's command and the debug overlay.
#pragma once

#include <pthread.h>

#include <atomic>

#include "analytics/schedule.h"
#include "board/soc/analytics.h"
#include "dsp/analytics.h"
#include "platform/frame.h"
#include "platform/mutex.h"
#include "vproc/dup_chan.h"

constexpr u32 CD_CHN_MAX = 2; // hosts use the first one

struct SCD_ALG_CTX {
    void *handle;
    u32 width;
    u32 height;
    ZORSCD_PARAM param;
};
static_assert(sizeof(SCD_ALG_CTX) == 52);

struct CD_DEV_INFO {
    u32 created;
    u32 sensitivity;         // has no effect
    std::atomic<u32> enable; // 1 while it runs
    SCD_ALG_CTX *alg;
    ZORSCD_MEMORY memory; // of the library
    DUP_CHAN_HANDLE *DupHandle;
    bool (*proc)(u32 chan, const u8 *nv12);
    dsp::Schedule schedule;
    pthread_t thread;
    SAL_FRAME_BUF frame;
    DUP_CROP_ATTR region;
    u64 since;       // microseconds: what is older shows another region, or the time of a pause
    SAL_MUTEX *lock; // of all but the frame
};

struct CD_DRV_CTRL {
    u32 start; // always 0
    CD_DEV_INFO dev[CD_CHN_MAX];
};

extern "C" {
i32 Cd_drvInit();
CD_DRV_CTRL *Cd_drvGetDrvCtrl();

/** The host's command; it means the visible camera, whatever channel it names. */
i32 Cd_drvCtrl(u32 chan, const CD_CTRL_PARAM *prm);

i32 Cd_drvStart(u32 chan);
i32 Cd_drvStop(u32 chan);
// Of a channel that runs.
i32 Cd_drvSetRoiPrm(u32 chan, const CD_REGION *region);
i32 Cd_drvSetLevelPrm(u32 chan, u32 level);

i32 Cd_drvGetDupHandle(u32 chan, DUP_CHAN_HANDLE *handle); // uses the caller's own channel
i32 Cd_drvSetPrm(u32 chan, const u32 *prm);
}
