#include "analytics/md_sensor.h"

#include <algorithm>
#include <iterator>
#include <mutex>

#include "analytics/md_drv.h"
#include "capture/vi_os02k10.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP", "md_drv");

namespace {

constexpr u32 cyclePause = 100; // milliseconds

/** The steps of a cycle, as they add up in MD_SENSOR_INFO::mark. */
enum Mark : u32 {
    MARK_IDLE = 0x1,
    MARK_WORKS = 0x2,
    MARK_UPDATED = 0x4,
    MARK_READ = 0x8,
    MARK_MOTION = 0x10,
    MARK_IN_CALLBACK = 0x20,
    MARK_REPORTED = 0x40,
    MARK_STILL = 0x180,
    MARK_DONE = 0x200,
};

struct ReturnType {
    u32 type; // MD_RET_TYPE
    float value;
    const char *name;
};

constexpr ReturnType returnTypes[] = {{MD_RET_NONE, 0, ""},
                                      {MD_RET_K10, 0.4, "K10"},
                                      {MD_RET_SMD, 0.4, "SMD"},
                                      {MD_RET_MD, 0.4, "MD"}};

std::mutex resultLock;
MD_RET_PRM motionResult;

bool isChannel(u32 chan)
{
    if (chan < MD_CHN_MAX)
        return true;
    LOG_ERROR("chan %d >= %d", chan, MD_CHN_MAX);
    return false;
}

void markBoth(u32 mark)
{
    for (MD_SENSOR_INFO &info : Mtd_drvGetDrvCtrl()->sensor)
        info.mark |= mark;
}

bool isEnabled()
{
    MD_DRV_CTRL &ctrl = *Mtd_drvGetDrvCtrl();
    dsp::MutexGuard guard(ctrl.lock);
    if (ctrl.sensorEnable == 1)
        return true;
    SensorMd_drvSetRetType(MD_RET_NONE);
    return false;
}

/** Switches both cameras; the caller holds the lock. */
void enable(u32 isOn)
{
    MD_DRV_CTRL &ctrl = *Mtd_drvGetDrvCtrl();
    ctrl.sensorEnable = isOn;
    for (MD_SENSOR_INFO &info : ctrl.sensor) {
        SAL_getDateTime(&info.enableTime);
        info.curStatus = isOn ? MD_STATUS_STARTED : MD_STATUS_STOPPED;
    }
}

void report(u32 chan, u32 word)
{
    MD_SENSOR_INFO &info = Mtd_drvGetDrvCtrl()->sensor[chan];
    info.mark |= MARK_MOTION;
    SensorMd_drvSetRetType(MD_RET_K10);
    if (info.debug)
        LOG_INFO("MD chn %d CallBack Fun Start !!!", chan);
    info.curStatus = MD_STATUS_IN_CALLBACK;
    info.mark |= MARK_IN_CALLBACK;
    MD_GRID payload = {{word}};
    dsp::sendMotion(chan, payload);
    info.curStatus = MD_STATUS_REPORTED;
    info.mark |= MARK_REPORTED;
    if (info.debug)
        LOG_INFO("MD chn %d CallBack Fun End !!!", chan);
}

/** Asks the sensor for motion; `chan` is the camera that reported last. */
void look(u32 &chan)
{
    VI_OS02K10_MdUpdateSen();
    markBoth(MARK_UPDATED);
    u32 start = SysHal_drvGettime();
    u32 word = 0, reporter = chan;
    VI_OS02K10_MdGetResult(&word, &reporter);
    u32 duration = SysHal_drvGettime() - start;
    if (reporter < MD_CHN_MAX)
        chan = reporter;
    else
        word = 0; // a camera without a record

    MD_SENSOR_INFO &info = Mtd_drvGetDrvCtrl()->sensor[chan];
    info.curStatus = MD_STATUS_COMPARED;
    info.mark |= MARK_READ;
    info.result = word;
    if (info.debug) {
        LOG_INFO("MD chn %d Start Get Data !!!", chan);
        LOG_INFO("MD chn %d result %d !!!", chan, word);
    }
    if (word != 0) {
        report(chan, word);
    } else {
        SensorMd_drvSetRetType(MD_RET_NONE);
        info.mark |= MARK_STILL;
    }
    if (info.debug)
        LOG_INFO("Md cost time %dms !!!", duration);
    info.mark |= MARK_DONE;
    info.curStatus = MD_STATUS_CYCLE;
}

void *SensorMd_drvThrMain(void *)
{
    MD_DRV_CTRL &ctrl = *Mtd_drvGetDrvCtrl();
    ENTER_THREAD("SensorMd_drvThrMain");
    for (u32 chan = 0; ctrl.sensorThread.turn(isEnabled() ? cyclePause : SAL_WAIT_FOREVER);) {
        for (u32 i = 0; i < MD_CHN_MAX; i++) {
            ctrl.sensor[i].mark = 0;
            if (ctrl.sensor[i].debug)
                LOG_INFO("MD chn %d status wait !!!", i);
        }
        bool works = isEnabled();
        markBoth(works ? MARK_WORKS : MARK_IDLE);
        if (works)
            look(chan);
    }
    return nullptr;
}

} // namespace

i32 Md_drvIsUsedMtd()
{
    return 0;
}

i32 SensorMd_drvStart(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    MD_DRV_CTRL &ctrl = *Mtd_drvGetDrvCtrl();
    dsp::MutexGuard guard(ctrl.lock);
    if (ctrl.sensorEnable)
        return 0;
    if (ctrl.sensorThread.start(SensorMd_drvThrMain, nullptr) != 0)
        return -1;
    enable(1);
    ctrl.sensorThread.wake();
    return 0;
}

i32 SensorMd_drvStop(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    dsp::MutexGuard guard(Mtd_drvGetDrvCtrl()->lock);
    enable(0);
    return 0;
}

i32 SensorMd_drvSetPrm(u32 chan, const MD_PARAM *prm)
{
    if (!isChannel(chan) || !prm)
        return -1;
    VI_OS02K10_MdSetLevel(chan, prm->level);
    Mtd_drvGetDrvCtrl()->sensor[chan].level = prm->level;
    return 0;
}

i32 SensorMd_drvSetRetType(u32 type)
{
    std::lock_guard guard(resultLock);
    motionResult.count = 0;
    auto known = std::ranges::find(returnTypes, type, &ReturnType::type);
    if (known == std::end(returnTypes))
        return 0;
    motionResult.values[0] = motionResult.values[1] = known->value;
    dsp::copyText(motionResult.type, known->name);
    return 0;
}

i32 ZorMd_drvGetMdRetPrm(MD_RET_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("Prm is null.");
        return -1;
    }
    std::lock_guard guard(resultLock);
    *prm = Mtd_drvGetDrvCtrl()->sensorEnable == 1 ? motionResult : MD_RET_PRM();
    return 0;
}
