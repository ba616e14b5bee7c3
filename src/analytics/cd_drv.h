// Detection of a covered or turned camera. Called by the host's command and the debug overlay.
#pragma once

#include <atomic>

#include "analytics/schedule.h"
#include "dsp/analytics.h"
#include "platform/frame.h"
#include "platform/mutex.h"
#include "platform/worker.h"
#include "soc/analytics.h"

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
    u32 level;            // ZORSCD_TAMPER_LEVEL, as the host wants it
    bool (*proc)(u32 chan, const SAL_FRAME_BUF &picture);
    dsp::Schedule schedule;
    dsp::Worker thread;           // rests while detection is stopped
    SAL_CROP region;              // of the delivered picture
    std::atomic<u64> lastPicture; // microseconds; what is older shows the time of a pause
    SAL_FRAME_BUF image;          // the region, as the library wants it
    SAL_MUTEX *lock;              // of all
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

i32 Cd_drvSetPrm(u32 chan, const u32 *prm);
}
