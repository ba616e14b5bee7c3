// Loss of signal: five looks at a camera, a restart, and in the end the request for a reboot.
#include "capture/camera_supervision.h"

#include "capture/capt_drv.h"
#include "capture/vi_frame.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/minute_report.h"
#include "platform/thread.h"
#include "system/callback.h"

LOG_SOURCE("DSP", "capt_drv");

namespace {

constexpr u32 startPause = 10000; // milliseconds, as all times here
constexpr u32 cyclePause = 500;
constexpr u32 probePause = 100;
constexpr u32 probeCount = 5; // a restart needs a miss in each of them
constexpr u32 rebootAfter = 15000;

dsp::MinuteReport restarts[CAPT_DRV_CHN_MAX], rebootRequests[CAPT_DRV_CHN_MAX];

/** Looks once for new pictures; true when the sensor had to be restarted. */
bool probe(CAPT_DRV_CHN_INFO &info, u32 *misses)
{
    if (!info.started)
        return false;
    if (VI_FRAME_IsSensorNoSignal(info.chan) == 1)
        ++*misses;
    else
        info.lastSignalTime = SAL_getTimeOfJiffies();
    if (*misses < probeCount) {
        info.workStatus = CAPT_WORK_NORMAL;
        return false;
    }
    if (restarts[info.chan].isDue())
        LOG_WARN("chan %d gives no pictures, restart", info.chan);
    info.workStatus = CAPT_WORK_RESTARTED;
    VI_FRAME_SensorRestart(info.chan);
    return true;
}

/** Whether the channel exists; a refusal is logged. */
bool isKnown(u32 chan)
{
    u32 createdCount = g_stCaptDrvCtrl.createdCount;
    if (chan < createdCount)
        return true;
    LOG_ERROR("chan %d is not exist. viCnt %d !!!", chan, createdCount);
    return false;
}

} // namespace

void *Capt_drvVideoDetectThr(void *)
{
    ENTER_THREAD("Capt_drvVideoDetectThr");
    SAL_msleep(startPause);
    LOG_INFO("capt begin video detect!!!");
    while (true) {
        for (u32 chan = 0; chan < g_stCaptDrvCtrl.createdCount; chan++)
            Capt_drvNoSingalCheck(chan);
        SAL_msleep(cyclePause);
    }
}

void Capt_drvNoSingalCheck(u32 chan)
{
    if (!isKnown(chan))
        return;
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
    u32 misses = 0;
    for (u32 i = 0; i < probeCount; i++) {
        if (SAL_mutexLock(info.lock) != 0) {
            LOG_ERROR("SAL_mutexLock error !");
            return;
        }
        bool isRestarted = probe(info, &misses);
        SAL_mutexUnlock(info.lock);
        if (isRestarted)
            Capt_drvCheckReboot(chan);
        SAL_msleep(probePause);
    }
}

i32 Capt_drvCheckReboot(u32 chan)
{
    if (!isKnown(chan))
        return -1;
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
    {
        dsp::MutexGuard guard(info.lock);
        u64 now = SAL_getTimeOfJiffies();
        // The host may have stopped the camera since the restart.
        if (!info.started || now - info.lastSignalTime <= rebootAfter)
            return 0;
        info.workStatus = CAPT_WORK_REBOOT;
        if (rebootRequests[chan].isDue())
            LOG_ERROR("chan %d sensor restart timeout, need reboot sys!!!", chan);
    }
    // Without the lock: the host may stop the camera from its callback.
    DSP_CB_INFO event = {};
    event.type = STREAM_ELEMENT_REBOOT_REQUEST;
    SystemPrm_cbFunProc(&event, nullptr, 0);
    return 0;
}

u32 Capt_drvWorkStatus(SOFTDOG_STATUS *status)
{
    if (!status) {
        LOG_ERROR("empty input");
        return -1;
    }
    u32 workStatus = CAPT_WORK_NORMAL;
    for (const CAPT_DRV_CHN_INFO &info : g_stCaptDrvCtrl.chn)
        if (info.softDogId == status->taskId)
            workStatus = info.workStatus;
    return workStatus;
}

i32 Capt_drvReset()
{
    return 0;
}
