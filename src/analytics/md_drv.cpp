// The channels of motion detection and their threads.
#include "analytics/md_drv.h"

#include "analytics/lent_picture.h"
#include "analytics/md_alg.h"
#include "analytics/md_sensor.h"
#include "capture/camera_controls.h"
#include "capture/vi_isp.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "system/callback.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "md_drv");

namespace {

constexpr u32 cyclePause = 125;          // milliseconds
constexpr u32 usualEventInterval = 3000; // milliseconds
constexpr DUP_OUT_ATTR pictureAttr = {
    .width = 352, .height = 288, .fpsDst = 8, .fpsSrc = 25, .format = SAL_FORMAT_GREY};

/** The steps of a cycle, as they add up in MD_DEV_INFO::mark. */
enum Mark : u32 {
    MARK_DAY_READ = 0x1,
    MARK_LOCKED = 0x2,
    MARK_WORKS = 0x4,
    MARK_HAS_FRAME = 0x38,
    MARK_MAPPING = 0x40,
    MARK_MAPPED = 0x80,
    MARK_IN_LIBRARY = 0x100,
    MARK_COMPARED = 0x200,
    MARK_MOTION = 0x1400,
    MARK_IN_CALLBACK = 0x2000,
    MARK_REPORTED = 0x4000,
    MARK_PROCESSED = 0x18000,
    MARK_RETURNED = 0x60000,
    MARK_UNLOCKING = 0x80000,
    MARK_UNLOCKED = 0x100000,
};

MD_DRV_CTRL g_stMdDrvCtrl;

bool isChannel(u32 chan)
{
    if (chan < MD_CHN_MAX)
        return true;
    LOG_ERROR("uiDev(%d) out of range. max %d", chan, MD_CHN_MAX);
    return false;
}

/** For the host's operations: the channel exists, and the board has motion detection. */
bool isUsable(u32 chan)
{
    if (chan >= MD_CHN_MAX)
        LOG_ERROR("MD Dev chan (%d) out of range. max %d", chan, MD_CHN_MAX);
    else if (!g_stMdDrvCtrl.lock)
        LOG_ERROR("the board has no motion detection");
    else
        return true;
    return false;
}

i32 createOnce(u32 chan)
{
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    if (dev.created)
        return 0;
    if (ZorMd_drvCreate(chan) != 0) {
        LOG_ERROR("ZorMd_drvCreate err !!!");
        return -1;
    }
    dev.created = 1;
    return 0;
}

/** The image processor exists once all cameras have started; detection works without it. */
void readDayNight(u32 chan)
{
    u32 isDay = -1;
    if (!dsp::ispHandle(chan))
        return;
    if (i32 result = Capt_drvIspGetPrm(chan, ISP_DAY_STATUS_I, &isDay))
        LOG_ERROR("MD get isp day or nitht status failed. ret %d.", result);
    else if (isDay != u32(-1))
        g_stMdDrvCtrl.dayOrNight = isDay;
}

i32 ZorMd_drvProc(u32 chan, const u8 *luma, MD_RESULT *result)
{
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    dev.curStatus = MD_STATUS_IN_LIBRARY;
    dev.mark |= MARK_IN_LIBRARY;
    if (MD_algProc(&dev, luma, result) != 0) {
        LOG_ERROR("MD Drv Created Failed !!!");
        return -1;
    }
    if (!dsp::areComparable(dev.lastPicture, dev.frame.pts))
        *result = {};
    dev.lastPicture = dev.frame.pts;
    dev.curStatus = MD_STATUS_COMPARED;
    dev.mark |= MARK_COMPARED;
    if (dev.debug)
        LOG_INFO("MD chn %d alert status %d dayOrNight %d ir senser status %d!!!", chan,
                 result->count, g_stMdDrvCtrl.dayOrNight, Capt_drvGetIrsensorFlag());
    dev.result = result->count;
    return 0;
}

/** Takes a picture and compares it; the caller holds the frame lock. */
void lookForMotion(u32 chan, MD_RESULT &result, u32 &saved)
{
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    dev.mark |= MARK_LOCKED;
    if (dev.debug)
        LOG_INFO("MD chn %d Start: %d", chan, dev.enable.load());
    if (!dev.enable || (chan == 1 && Capt_drvGetIrsensorFlag() != 1))
        return;
    dev.curStatus = MD_STATUS_WORKS;
    dev.mark |= MARK_WORKS;
    dev.runCnt++;
    if (dev.debug)
        LOG_INFO("MD chn %d Start Get Data !!!", chan);

    dev.curStatus = MD_STATUS_AWAITS_FRAME;
    {
        dsp::LentPicture picture(dev.DupHandle, dev.frame);
        if (!picture.isThere()) {
            LOG_DEBUG("MD get uiDev %d frame err!", chan);
            return;
        }
        dev.mark |= MARK_HAS_FRAME | MARK_MAPPING;
        const u8 *luma = picture.map(dev.frame.bufLen);
        if (!luma)
            return;
        dev.curStatus = MD_STATUS_HAS_FRAME;
        dev.mark |= MARK_MAPPED;
        u32 start = SysHal_drvGettime();
        dev.proc(chan, luma, &result);
        u32 duration = SysHal_drvGettime() - start;
        dev.mark |= MARK_PROCESSED;
        if (dev.saveYuv)
            dsp::savePicture("md", saved++, dev.frame.width, dev.frame.height,
                             {luma, dev.frame.bufLen});
        if (dev.debug)
            LOG_INFO("Md cost time %dms !!!", duration);
    }
    dev.curStatus = MD_STATUS_FRAME_RETURNED;
    dev.mark |= MARK_RETURNED;
}

void report(u32 chan, MD_RESULT &result)
{
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    dev.mark |= MARK_MOTION;
    if (dev.debug) {
        LOG_WARN("chan %d, dayOrNight %d, ir senser status %d", chan, g_stMdDrvCtrl.dayOrNight,
                 Capt_drvGetIrsensorFlag());
        LOG_WARN("-------chan %d   md callback--------", chan);
        LOG_INFO("MD chn %d CallBack Fun Start !!!", chan);
    }
    dev.curStatus = MD_STATUS_IN_CALLBACK;
    dev.mark |= MARK_IN_CALLBACK;
    dsp::sendMotion(chan, result.grid);
    dev.curStatus = MD_STATUS_REPORTED;
    dev.mark |= MARK_REPORTED;
    if (dev.debug)
        LOG_INFO("MD chn %d CallBack Fun End !!!", chan);
}

void *ZorMd_drvThrMain(void *arg)
{
    const u32 chan = reinterpret_cast<u32>(arg);
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    ENTER_THREAD("ZorMd_drvThrMain");
    for (u32 saved = 0; dev.thread.turn(dev.enable ? cyclePause : SAL_WAIT_FOREVER);) {
        dev.mark = 0;
        dev.curStatus = MD_STATUS_CYCLE;
        if (dev.debug)
            LOG_INFO("MD chn %d status wait !!!", chan);
        readDayNight(chan);
        dev.mark |= MARK_DAY_READ;

        MD_RESULT result = {};
        {
            dsp::MutexGuard guard(dev.frmLock);
            lookForMotion(chan, result, saved);
            dev.mark |= MARK_UNLOCKING;
        }
        dev.mark |= MARK_UNLOCKED;
        // The host may answer with any command: lock and picture are back.
        if (result.count > 0 && dev.enable)
            report(chan, result);
    }
    return nullptr;
}

} // namespace

MD_DRV_CTRL *Mtd_drvGetDrvCtrl()
{
    return &g_stMdDrvCtrl;
}

i32 Md_drvInit()
{
    MD_DRV_CTRL &ctrl = g_stMdDrvCtrl;
    if (ctrl.lock) // since a start that failed later
        return 0;
    for (u32 chan = 0; chan < MD_CHN_MAX; chan++) {
        if (SAL_mutexCreate(SAL_MUTEX_NORMAL, &ctrl.dev[chan].prmLock) != 0 ||
            ZorMd_drvFrmDemuxCreate(chan) != 0) {
            LOG_ERROR("ZorMd_drvFrmDemuxCreate failed.");
            return -1;
        }
    }
    ctrl.algType = Md_drvIsUsedMtd() ? MD_ALG_SENSOR : MD_ALG_MTD;
    SensorMd_drvSetRetType(MD_RET_NONE);
    return SAL_mutexCreate(SAL_MUTEX_NORMAL, &ctrl.lock);
}

i32 ZorMd_drvFrmDemuxCreate(u32 chan)
{
    return isChannel(chan) ? SAL_mutexCreate(SAL_MUTEX_NORMAL, &g_stMdDrvCtrl.dev[chan].frmLock)
                           : -1;
}

i32 ZorMd_drvFrmDemuxLock(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    SAL_MUTEX *lock = g_stMdDrvCtrl.dev[chan].frmLock;
    if (lock && SAL_mutexLock(lock) != 0) {
        LOG_ERROR("MTD SAL_mutexLock failed.");
        return -1;
    }
    return 0;
}

i32 ZorMd_drvFrmDemuxUnlock(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    SAL_MUTEX *lock = g_stMdDrvCtrl.dev[chan].frmLock;
    if (lock && SAL_mutexUnlock(lock) != 0) {
        LOG_ERROR("MTD SAL_mutexUnlock failed.");
        return -1;
    }
    return 0;
}

i32 ZorMd_drvCreate(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    if (MD_algCreate(&dev) != 0) {
        LOG_ERROR("MD ALg Created Failed !!!");
        return -1;
    }
    dev.interval = 2;
    dev.proc = ZorMd_drvProc;
    SAL_getDateTime(&dev.createTime);
    dev.curStatus = MD_STATUS_CREATED;
    return 0;
}

i32 ZorMd_drvSetPrm(u32 chan, const MD_PARAM *prm)
{
    if (!isUsable(chan))
        return -1;
    if (prm && prm->level >= MD_LEVELS) {
        LOG_ERROR("input MD level(%d) error.", prm->level);
        return -1;
    }
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    dsp::MutexGuard guard(dev.prmLock);
    if (createOnce(chan) != 0)
        return -1;
    if (MD_algSetPrm(&dev, prm) != 0) {
        LOG_ERROR("MD Drv Set Prm Failed !!!");
        return -1;
    }
    return 0;
}

i32 ZorMd_drvCreateDupHandle(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    DUP_CHAN_HANDLE *&handle = g_stMdDrvCtrl.dev[chan].DupHandle;
    i32 result = 0;
    if (handle) {
        LOG_WARN("DupHandle already created.");
    } else {
        u32 pathType = dsp::motionHasOwnPath() ? DUP_CHN_MD_PATH : DUP_CHN_EXTENDED_PATH;
        DUP_ASK_PRM ask = {SYSTEM_MOD_ID_MD, DUP_OPS_FLAG_QUE, pathType};
        result = DUP_askCreateChan(chan, &handle, &ask);
    }
    const DUP_CMD_PRM setOutput = {DUP_CMD_SET_OUTCHN, &pictureAttr};
    if (result == 0) {
        result = DUP_askChanSetParam(handle, &setOutput);
        if (result != 0 && DUP_askDeleteChan(handle) == 0)
            handle = nullptr; // the next start asks for another
    }
    if (result != 0) {
        LOG_WARN("DUP_askCreateChan failed. ret: %d", result);
        return -1;
    }
    return 0;
}

i32 ZorMd_drvDeleteDupHandle(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    DUP_CHAN_HANDLE *&handle = g_stMdDrvCtrl.dev[chan].DupHandle;
    if (!handle) {
        LOG_ERROR("pstMdDevInfo->DupHandle is null.");
        return -1;
    }
    if (i32 result = DUP_askDeleteChan(handle)) {
        LOG_ERROR("DUP_askDeleteChan failed. ret: %d", result);
        return -1;
    }
    handle = nullptr;
    return 0;
}

i32 ZorMd_drvGetDupHandle(u32 chan, DUP_CHAN_HANDLE *handle)
{
    if (!handle || chan >= MD_CHN_MAX) {
        LOG_ERROR("DupHandle %p uiDev %u !!!", static_cast<void *>(handle), chan);
        return -1;
    }
    g_stMdDrvCtrl.dev[chan].DupHandle = handle;
    return 0;
}

i32 ZorMd_drvStart(u32 chan)
{
    if (!isUsable(chan))
        return -1;
    dsp::MutexGuard oneStart(g_stMdDrvCtrl.lock); // two at once would not see each other
    const u32 other = 1 - chan;
    if (g_stMdDrvCtrl.dev[other].created && g_stMdDrvCtrl.dev[other].enable) {
        LOG_ERROR("MD dev chan %d is started. need stop dev chan %d first.", other, other);
        return -1;
    }
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    dsp::MutexGuard guard(dev.prmLock);
    if (createOnce(chan) != 0)
        return -1;
    if (dev.thread.start(ZorMd_drvThrMain, reinterpret_cast<void *>(chan),
                         {.create = SAL_thrInheritCreate}) != 0)
        return -1;
    if (!dev.DupHandle && ZorMd_drvCreateDupHandle(chan) != 0) {
        LOG_ERROR("ZorMd_drvGetDupHandle err !!!");
        return -1;
    }
    dev.runCnt = 0;
    if (dev.enable) {
        SAL_mutexSignal(dev.prmLock);
        return 0;
    }
    dev.lastPicture = 0;
    dev.enable = 1;
    SAL_getDateTime(&dev.enableTime);
    dev.curStatus = MD_STATUS_STARTED;
    dev.thread.wake();
    return 0;
}

i32 ZorMd_drvStop(u32 chan)
{
    if (!isUsable(chan))
        return -1;
    MD_DEV_INFO &dev = g_stMdDrvCtrl.dev[chan];
    dsp::MutexGuard guard(dev.prmLock);
    if (!dev.enable) {
        LOG_WARN("MD Dev chan (%d) already Stop, return success", chan);
        return 0;
    }
    dsp::MutexGuard noPicture(dev.frmLock);
    if (ZorMd_drvDeleteDupHandle(chan) != 0) {
        LOG_ERROR("ZorMd_drvPutDupHandle err !!!");
        return -1;
    }
    dev.enable = 0;
    dev.curStatus = MD_STATUS_STOPPED;
    SAL_getDateTime(&dev.enableTime);
    return 0;
}

void dsp::sendMotion(u32 chan, MD_GRID &grid)
{
    MD_DRV_CTRL &ctrl = g_stMdDrvCtrl;
    ctrl.curTime = SysHal_drvGettime();
    u32 interval = ctrl.curTime - ctrl.lastCbTime;
    if (ctrl.lastCbTime != 0 && interval > usualEventInterval)
        LOG_WARN("chan %d,last %u ms,cur %u ms,inter %u ms", chan, ctrl.lastCbTime, ctrl.curTime,
                 interval);
    DSP_CB_INFO info = {};
    info.channel = chan;
    info.type = STREAM_ELEMENT_MD_RESULT;
    SystemPrm_cbFunProc(&info, &grid, sizeof(grid));
    ctrl.lastCbTime = ctrl.curTime;
}
