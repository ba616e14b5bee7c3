// Decides when pictures are fused, and switches everything that belongs to it: for the ISP in the
// fusion thread, for the host while that rests.
#include <algorithm>

#include "capture/camera_controls.h"
#include "capture/camera_supervision.h"
#include "capture/capt_drv.h"
#include "dsp/fusion.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "soc/isp.h"
#include "system/capabilities.h"
#include "vproc/fusion/bvproj.h"
#include "vproc/fusion/eif_mod.h"
#include "vproc/links.h"

LOG_SOURCE("DSP_EIF", "eif_drv");

namespace {

constexpr u32 visible = 0;
constexpr u32 infrared = 1;

constexpr u32 fusionUnwanted = 0; // the ISP's answers
constexpr u32 fusionWanted = 2;
constexpr i32 askForStatus = 7;

constexpr u32 steadyMs = 5000;
constexpr u32 lostMs = 50000; // nobody has asked for so long
constexpr u32 watchMs = 100;
constexpr u32 mostFlips = 4; // in steadyMs
constexpr u32 passesBetweenReports = 500;

void clearRequest(EIF_STATUS_START_STOP &record)
{
    record.state = 0;
    record.start = record.elapsed = 0;
}

/** The ISP has changed its mind, or pauses: the time begins again. */
void dropRequest(EIF_STATUS_START_STOP &record)
{
    std::lock_guard guard(record.lock);
    record.flips += record.state != 0;
    clearRequest(record);
}

void watchFlips(EIF_STATUS_START_STOP &record, u32 now)
{
    if (now > record.flipsSince && now - record.flipsSince < steadyMs)
        return;
    if (now > record.flipsSince && record.flips > mostFlips)
        LOG_ERROR("eif start & stop status switch too fast !!!");
    record.flips = 0;
    record.flipsSince = now;
}

/** Applied at each start: the last one may have failed behind the creation. */
i32 openChannel(u32 camera, u32 pathType, const VIDEO_MATRIX_INFO &source, DUP_CHAN_HANDLE *&handle)
{
    DUP_ASK_PRM ask = {SYSTEM_MOD_ID_EIF, DUP_OPS_FLAG_QUE, pathType};
    if (!handle && DUP_askCreateChan(camera, &handle, &ask) != 0) {
        LOG_ERROR("Eif Create Chn Failed !!!");
        return -1;
    }
    DUP_OUT_ATTR attr = {
        .width = source.width, .height = source.height, .fpsDst = 1, .fpsSrc = 1, .format = 9};
    DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN, &attr};
    if (DUP_askChanSetParam(handle, &set) != 0) {
        LOG_ERROR("Eif Ask Chn Set Prm Failed !!!");
        return -1;
    }
    return 0;
}

i32 startWarp(EIF_MOD_PRM &mod, const VIDEO_MATRIX_INFO &source)
{
    auto [width, height] = dsp::fusedSize(source);
    VPE_OUT_ATTR attr = {width, height, 0};
    if (vpe_hal2dlutStart(&mod.vpe) == 0 && vpe_hal2dlutSetOutPrm(&mod.vpe, &attr) == 0)
        return 0;
    vpe_hal2dlutStop(&mod.vpe);
    return -1;
}

/** Whether the infrared camera has been started, and has a signal as far as supervision knows. */
bool hasInfrared()
{
    return Capt_drvGetIrsensorFlag() == 1 &&
           g_stCaptDrvCtrl.chn[infrared].workStatus == CAPT_WORK_NORMAL;
}

} // namespace

CAPT_RECT_SIZE dsp::fusedSize(const VIDEO_MATRIX_INFO &source)
{
    if (fusesUpright(source.rotation))
        return {source.captHeight, source.captWidth};
    return {source.captWidth, source.captHeight};
}

void dsp::sharpen(u32 camera, i32 level)
{
    if (dsp::setsSharpnessForFusion())
        Capt_drvIspSetPrm(camera, ISP_SHARPNESS_I, level);
}

i32 Eif_statusCheck(EIF_MOD_PRM *mod)
{
    if (dsp::isLivenessByLibrary() && !dsp::fusesBesideLivenessLibrary()) {
        dropRequest(mod->request);
        Eif_drvstop(mod);
        return -1;
    }
    u32 value = fusionUnwanted;
    Capt_drvIspSetPrm(visible, ISP_HG_STATUS_I, askForStatus);
    const i32 isRead = Capt_drvIspGetPrm(visible, ISP_HG_STATUS_I, &value);
    if (isRead != 0)
        LOG_ERROR("Capt_drvIspGetPrm FAIL!");
    const bool isInfraredThere = hasInfrared();
    static u32 passes;
    if (++passes % passesBetweenReports == 0)
        LOG_WARN("value:%d   value1:%d   ispStatus:%d!!!", value, isInfraredThere,
                 mod->isStarted ? fusionWanted : fusionUnwanted);

    if (!isInfraredThere) { // there is nothing to fuse: live pictures at once
        dropRequest(mod->request);
        Eif_drvstop(mod);
        return -1;
    }
    const bool isChange = mod->isStarted ? value == fusionUnwanted : value == fusionWanted;
    if (!isChange)
        dropRequest(mod->request);
    else if (Eif_drvFramesTimeCheck(&mod->request, value == fusionWanted) == 0)
        mod->isStarted ? Eif_drvstop(mod) : Eif_drvstart(mod);
    return mod->isStarted && isRead == 0 ? 0 : -1;
}

i32 Eif_drvFramesTimeCheck(EIF_STATUS_START_STOP *record, u32 on)
{
    const i32 wanted = on ? 1 : -1;
    const u32 now = SysHal_drvGettime();
    std::lock_guard guard(record->lock);
    watchFlips(*record, now);
    if (record->state != wanted) {
        record->flips += record->state != 0;
        record->state = wanted;
        record->start = now;
        record->elapsed = 0;
        record->thread.wake();
        return -1;
    }
    if (record->elapsed < steadyMs)
        return -1;
    clearRequest(*record);
    LOG_WARN("eif ready %s !!!", on ? "start" : "stop");
    return 0;
}

void *Eif_drvTimeCountThread(void *arg)
{
    auto &record = *static_cast<EIF_STATUS_START_STOP *>(arg);
    ENTER_THREAD("Eif_drvTimeCountThread");
    u32 pause = SAL_WAIT_FOREVER;
    while (record.thread.turn(pause)) {
        std::lock_guard guard(record.lock);
        const u32 now = SysHal_drvGettime();
        // The clock begins anew after 49 days.
        record.elapsed = record.state != 0 ? std::max(i32(now - record.start), 0) : 0;
        if (record.elapsed > lostMs) {
            LOG_ERROR("eif frames frames check switch err, readyFlag is %d!!!", record.state);
            clearRequest(record);
        }
        const bool wasIdle = pause == SAL_WAIT_FOREVER;
        pause = record.state != 0 ? watchMs : SAL_WAIT_FOREVER;
        if (wasIdle != (record.state == 0))
            LOG_WARN("eif frames count: %s !!!", wasIdle ? "Start" : "Stop");
    }
    return nullptr;
}

i32 Eif_drvDupChnCreate(EIF_MOD_PRM *mod)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    const bool isBound = dsp::bindsCapture();
    if (!mod->encoderChannel &&
        openChannel(visible, isBound ? DUP_CHN_EXTENDED_PATH : DUP_CHN_PHYSICAL_PATH, source,
                    mod->visibleChannel) != 0)
        return -1;
    if (openChannel(infrared, isBound ? DUP_CHN_3DNR_PATH : DUP_CHN_PHYSICAL_PATH, source,
                    mod->infraredChannel) != 0)
        return -1;
    LOG_INFO("set dup param: rotate(%d)-w(%d)-h(%d)", 0, source.width, source.height);
    return 0;
}

i32 Eif_drvstart(EIF_MOD_PRM *mod)
{
    if (mod->isStarted)
        return 0;
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    if (!dsp::usesLatestFrames() && Eif_drvDupChnCreate(mod) != 0) {
        LOG_ERROR("Eif_drvDupChnCreate Failed !!!");
        return -1;
    }
    if (startWarp(*mod, source) != 0)
        return -1;
    dsp::sharpen(infrared, 50);
    dsp::sharpen(visible, 0);
    mod->isStarted = true;

    // Last of all: from now on encoder and display wait for fused pictures.
    mod->isFusing = true;
    LOG_WARN("===Eif_drvstart===");
    return 0;
}

i32 Eif_drvstop(EIF_MOD_PRM *mod)
{
    if (!mod->isStarted)
        return 0;
    mod->isFusing = false;
    vpe_hal2dlutStop(&mod->vpe);
    for (EIF_RING_SLOT &slot : mod->ring)
        slot.info.valid = 0; // the next start must not begin with an old picture
    dsp::sharpen(infrared, 0);
    dsp::sharpen(visible, 50);
    mod->isStarted = false;
    LOG_WARN("===Eif_drvstop===");
    return 0;
}

i32 Eif_drvSetPrm(u32, const EIF_SET_PARAM *prm)
{
    if (!prm) {
        LOG_ERROR("Input Prm is NULL !!!");
        return -1;
    }
    EIF_MOD_PRM &mod = gEifMod;
    std::lock_guard guard(mod.setLock);
    Capt_drvIspSetPrm(visible, ISP_HG_MODE_I, 2);
    const u32 wasRunning = mod.runFlag.exchange(prm->enable == 1);
    if (wasRunning != mod.runFlag)
        LOG_WARN("EIF PROC : %s !!!", wasRunning ? "Stop" : "Start");
    if (mod.runFlag) {
        mod.thread.wake();
        return 0;
    }
    mod.isFusing = false; // live pictures come at once, the thread's pass may last
    mod.thread.park();
    dropRequest(mod.request);
    if (mod.isStarted)
        return Eif_drvstop(&mod);
    dsp::sharpen(visible, 50);
    return 0;
}
