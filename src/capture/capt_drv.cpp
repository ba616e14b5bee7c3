// The capture driver's channels.
#include "capture/capt_drv.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "capture/camera_abilities.h"
#include "capture/camera_controls.h"
#include "capture/camera_supervision.h"
#include "capture/capt_geometry.h"
#include "capture/links.h"
#include "capture/vi_frame.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "soc/isp.h"
#include "system/capabilities.h"
#include "system/init_para.h"
#include "system/softdog.h"

LOG_SOURCE("DSP", "capt_drv");

CAPT_DRV_CTRL g_stCaptDrvCtrl;

namespace {

constexpr u32 pictureWidth = 1920;
constexpr u32 pictureHeight = 1080;
constexpr u32 wdrUnknown = 0xFFFFFFFF; // the next request always reaches the sensor

/** Whether a channel gives frames; if not, that is logged. */
bool isWorking(u32 chan)
{
    if (chan < CAPT_DRV_CHN_MAX && g_stCaptDrvCtrl.chn[chan].started)
        return true;
    LOG_WARN("chan %d sensor is not working", chan);
    return false;
}

/** The ISP's gain limit and brightness for the number of exposures; both lie on channel 0. */
void setWdrLevels(bool isOn)
{
    if (!dsp::hasLevelsForWdr())
        return;
    bool isPlain = !dsp::brightensWdr() || dsp::hasAlternativeSensors();
    Capt_drvIspSetPrm(0, ISP_AE_GAIN_MAX_LEVEL_I, isOn ? 60 : 100);
    Capt_drvIspSetPrm(0, ISP_BRIGHTNESS_I, isOn && !isPlain ? 60 : 50);
}

} // namespace

bool dsp::isCaptureCreated(u32 chan)
{
    u32 createdCount = g_stCaptDrvCtrl.createdCount;
    if (chan < createdCount)
        return true;
    LOG_ERROR("chan %d is not create, create chan %d !!!", chan, createdCount);
    return false;
}

i32 Capt_drvInit()
{
    std::construct_at(&g_stCaptDrvCtrl);
    if (VI_FRAME_Init() != 0) {
        LOG_ERROR("Isp Drv Init Module Failed !!!");
        return -1;
    }
    if (dsp::measuresDepth() && !dsp::isSemiDigital35())
        dsp::prepareFacePairing();

    u32 fps = dsp::cameraFrameRate();
    u32 count = std::min(VI_COMMON_GetChanMaxNum(), CAPT_DRV_CHN_MAX);
    for (u32 chan = 0; chan < count; chan++) {
        CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
        info.chan = chan;
        info.fps = fps;
        info.width = pictureWidth;
        info.height = pictureHeight;
        info.offsetWindow = {0, 0, pictureWidth, pictureHeight};
        if (SAL_mutexCreate(SAL_MUTEX_NORMAL, &info.lock) != 0)
            return -1;
    }
    dsp::initCaptureGeometry();
    return SAL_thrCreate(&g_stCaptDrvCtrl.detectThread, Capt_drvVideoDetectThr,
                         dsp::middlePriority(), 0, nullptr);
}

i32 Capt_drvDeInit()
{
    return 0;
}

i32 Capt_drvCreate(u32 chan, const CAPT_CREATE_PRM *prm)
{
    u32 count = std::min(VI_COMMON_GetChanMaxNum(), CAPT_DRV_CHN_MAX);
    if (chan >= count) {
        LOG_ERROR("chan:%d is too big, the Max chan_id is %d !!!", chan, count - 1);
        return -1;
    }
    if (!prm) {
        LOG_ERROR("!!!");
        return -1;
    }
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
    info.width = prm->width;
    info.height = prm->height;
    info.fps = prm->fps;
    info.wdrMode = wdrUnknown;
    VI_CHN_ATTR attr = {chan, prm->width, prm->height, prm->fps, VI_WDR_LINEAR};
    if (VI_FRAME_Create(chan, &attr) != 0) {
        LOG_ERROR("Capt Drv Create Chn %d Failed !!!", chan);
        return -1;
    }
    VI_FRAME_GetPort(chan, &info.outPort);
    g_stCaptDrvCtrl.createdCount++;
    return 0;
}

i32 Capt_drvDelete(u32 chan)
{
    if (!dsp::isCaptureCreated(chan))
        return -1;
    if (g_stCaptDrvCtrl.chn[chan].started) {
        LOG_ERROR("please close chan first ");
        return -1;
    }
    if (VI_FRAME_Delete(chan) != 0) {
        LOG_ERROR("Capt Drv Delete Chn %d Failed !!!", chan);
        return -1;
    }
    g_stCaptDrvCtrl.createdCount--;
    return 0;
}

i32 Capt_drvStart(u32 chan)
{
    if (!dsp::isCaptureCreated(chan))
        return -1;
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
    dsp::MutexGuard guard(info.lock);
    if (info.started) {
        LOG_WARN("chan %d sensor is working", chan);
        return 0;
    }
    if (VI_FRAME_Start(chan) != 0) {
        LOG_ERROR("VI_FRAME_Start Chn %d Failed !!!", chan);
        return -1;
    }
    if (info.isAsleep && VI_FRAME_StartSensor(chan) != 0) {
        LOG_ERROR("CaptHal_drvStartSensor err");
        return -1;
    }
    info.isAsleep = 0;
    info.lastSignalTime = SAL_getTimeOfJiffies();
    info.started = 1;

    if (info.softDogId != 0) // standby does not end the registration
        return 0;
    SOFTDOG_TASK task = {0, "capt", Capt_drvWorkStatus, Capt_drvReset};
    if (SoftDog_tskRegister(&task) == 0)
        info.softDogId = task.taskId;
    return 0;
}

i32 Capt_drvStop(u32 chan)
{
    if (!dsp::isCaptureCreated(chan))
        return -1;
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
    dsp::MutexGuard guard(info.lock);
    if (!info.started) {
        LOG_WARN("chan %d sensor is not working", chan);
        return 0;
    }

    // No frame of the channel is being pulled for analysis while it stops.
    if (dsp::holdMotionDetection(chan) != 0) {
        LOG_ERROR("ZorMd_drvFrmDemuxLock failed.");
        return -1;
    }
    i32 result = VI_FRAME_Stop(chan);
    if (result == 0)
        info.started = 0;
    else
        LOG_ERROR("Capt Drv Stop Chn %d Failed !!!", chan);
    if (dsp::releaseMotionDetection(chan) != 0) {
        LOG_ERROR("ZorMd_drvFrmDemuxUnlock failed.");
        result = -1;
    }
    if (result != 0)
        return -1;

    SoftDog_tskUnRegister(info.softDogId);
    info.softDogId = 0;
    return 0;
}

i32 Capt_drvStartSensor(u32 chan)
{
    if (!dsp::isCaptureCreated(chan))
        return -1;
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
    dsp::MutexGuard guard(info.lock);
    LOG_INFO("HOST_CMD_SENSOR_START chan:%d", chan);
    if (info.started) {
        LOG_WARN("chan %d sensor is working", chan);
        return 0;
    }
    if (!info.isAsleep) { // a camera that is stopped needs a start
        LOG_WARN("chan %d sensor is not in standby", chan);
        return 0;
    }
    if (VI_FRAME_StartSensor(chan) != 0) {
        LOG_ERROR("CaptHal_drvStartSensor err");
        return -1;
    }
    info.isAsleep = 0;
    info.started = 1;
    info.lastSignalTime = SAL_getTimeOfJiffies();
    return 0;
}

i32 Capt_drvStopSensor(u32 chan)
{
    if (!dsp::isCaptureCreated(chan))
        return -1;
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
    dsp::MutexGuard guard(info.lock);
    LOG_INFO("HOST_CMD_SENSOR_STOP chan:%d", chan);
    if (!info.started) {
        LOG_WARN("chan %d sensor is not working", chan);
        return 0;
    }
    if (VI_FRAME_StopSensor(chan) != 0) {
        LOG_ERROR("CaptHal_drvStopSensor");
        return -1;
    }
    info.isAsleep = 1;
    info.started = 0;
    return 0;
}

i32 Capt_drvGetPort(u32 chan, u32 *port)
{
    if (!dsp::isCaptureCreated(chan))
        return -1;
    *port = g_stCaptDrvCtrl.chn[chan].outPort;
    return 0;
}

CAPT_DRV_CTRL *Capt_drvGetDrvCtrl()
{
    return &g_stCaptDrvCtrl;
}

i32 Capt_drvGetBuffer(u32 chan, SAL_FRAME_BUF *frame)
{
    if (!isWorking(chan))
        return 0;
    if (!frame) {
        LOG_WARN("chan %d frame is null", chan);
        return 0;
    }
    if (VI_FRAME_GetFrame(chan, frame) != 0) {
        LOG_WARN("chan %d VI_FRAME_GetFrame failed", chan);
        return -1;
    }
    g_stCaptDrvCtrl.chn[chan].lentFrames++;
    return 0;
}

i32 Capt_drvPutBuffer(u32 chan, SAL_FRAME_BUF *frame)
{
    // A frame that is still out when the camera stops would be missing after the next start.
    bool isLent = chan < CAPT_DRV_CHN_MAX && g_stCaptDrvCtrl.chn[chan].lentFrames != 0;
    if (!isLent && !isWorking(chan))
        return 0;
    if (!frame) {
        LOG_WARN("chan %d frame is null", chan);
        return 0;
    }
    if (VI_FRAME_PutFrame(chan, frame) != 0) {
        LOG_WARN("chan %d VI_FRAME_PutFrame failed", chan);
        return -1;
    }
    g_stCaptDrvCtrl.chn[chan].lentFrames--;
    return 0;
}

i32 Capt_drvSetPullOut(u32 chan, u32 depth)
{
    if (!isWorking(chan))
        return 0;
    if (VI_FRAME_SetPullOut(chan, depth) != 0) {
        LOG_WARN("chan %d VI_FRAME_SetPullOut failed", chan);
        return -1;
    }
    return 0;
}

i32 Capt_drvSetVideoWdr(u32 chan, u32 mode)
{
    if (!dsp::hasWdr()) {
        LOG_ERROR("not support video wdr!!!");
        return -1;
    }
    if (!dsp::isCaptureCreated(chan))
        return -1;
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[chan];
    dsp::MutexGuard guard(info.lock);
    // On some boards the second camera's path is opened anew with that of the first.
    std::optional<dsp::MutexGuard> secondGuard;
    if (chan == 0 && g_stCaptDrvCtrl.createdCount > 1)
        secondGuard.emplace(g_stCaptDrvCtrl.chn[1].lock);
    if (mode == info.wdrMode) {
        LOG_WARN("chan %d wdr is %d", chan, mode);
        return 0;
    }
    if (VI_FRAME_SetWDRMod(chan, mode) != 0) {
        LOG_ERROR("VI_FRAME_SetWDRMod err !");
        info.wdrMode = wdrUnknown; // the sensor may have switched, and the unit behind it not
        return -1;
    }
    setWdrLevels(mode != 0);
    info.wdrMode = mode;
    return 0;
}

i32 Capt_drvSetVideoMirror(u32 chan, const CAPT_MIRROR_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pstMirror %p", prm);
        return -1;
    }
    return dsp::mirrorPictures(chan, prm->mode);
}

i32 Capt_drvSetCalibPara(const DFR_CALIB_PARAM *prm)
{
    if (!prm) {
        LOG_ERROR("input para is null, prm = %p", prm);
        return -1;
    }
    if (dsp::calibrateFacePairs(prm) != 0) {
        LOG_ERROR("Dfr_CablicParam err !");
        return -1;
    }
    if (dsp::calibrateFaceDistance(prm) != 0) {
        LOG_ERROR("Dfr_DepthParam err !");
        return -1;
    }
    return 0;
}
