// Detection of a covered or turned camera. Called by the host's command and the debug overlay.
#pragma once

#include <pthread.h>

#include <atomic>

#include "board/soc/analytics.h"
#include "dsp/analytics.h"
#include "platform/frame.h"
#include "platform/mutex.h"
#include "vproc/dup_chan.h"

constexpr u32 CD_CHN_MAX = 2; // only the first one has a user

struct SCD_ALG_CTX {
    void *handle;
    u32 width;
    u32 height;
    ZORSCD_PARAM param;
};
static_assert(sizeof(SCD_ALG_CTX) == 52);

struct CD_DEV_INFO {
    u32 created;
    u32 sensitivity;         // not used
    std::atomic<u32> enable; // 1 while it runs
    SCD_ALG_CTX *alg;
    ZORSCD_MEMORY memory; // of the library
    DUP_CHAN_HANDLE *DupHandle;
    i32 (*proc)(u32 chan, const u8 *nv12);
    std::atomic<u64> startTick; // in units of 50 ms, as period
    u32 period;
    std::atomic<u32> passes; // pictures since the last start
    pthread_t thread;
    SAL_FRAME_BUF frame;
    u32 tamperLevel;  // as the library takes it
    bool hasNewScene; // the library has to forget its background
    SAL_MUTEX *lock;
};

struct CD_DRV_CTRL {
    u32 start; // always 0
    CD_DEV_INFO dev[CD_CHN_MAX];
};

extern "C" {
CD_DRV_CTRL *Cd_drvGetDrvCtrl();

i32 Cd_drvCtrl(u32 chan, const CD_CTRL_PARAM *prm);
}
