#include "display/disp_settings.h"

#include <utility>

#include "display/disp_drv.h"
#include "display/disp_source.h"
#include "display/output/disp_hal.h"
#include "display/output/disp_standby.h"
#include "display/sources/disp_nosignal_drv.h"
#include "platform/log.h"
#include "platform/status.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

namespace {

/**
 * Turns or mirrors what the device shows, with its layerMutexHdl held. While the channel runs, the
 * path stands meanwhile.
 */
i32 changeOutput(const DISP_CHN &chn, i32 (*change)(u32 voDev, u32 value), u32 value,
                 const char *failure)
{
    const u32 voDev = chn.voDev;
    const bool isRunning = chn.enable && g_stDispHalDev[voDev].started;
    if (isRunning && Disp_halDisableChn(voDev) != 0) {
        LOG_ERROR("Disp_halDisableChn error");
        return -1;
    }
    i32 changed = change(voDev, value);
    if (changed != 0)
        LOG_ERROR("%s", failure);
    if (isRunning && Disp_halEnableChn(voDev) != 0) {
        LOG_ERROR("Disp_halEnableChn error");
        return -1;
    }
    return changed;
}

} // namespace

i32 Disp_drvInitVideoRotate(u32 voDev)
{
    u32 rotation = g_stDspStatus.voRotate[voDev];
    DISP_ROTATE_PRM prm = {.uiChan = 0, .eRotate = rotation <= 3 ? rotation : 0};
    Disp_drvSetVideoRotate(voDev, &prm);
    return 0;
}

i32 Disp_drvSetVideoRotate(u32 voDev, const DISP_ROTATE_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("prm error !");
        return -1;
    }
    DISP_CHN *chn = Disp_drvGetDevChn(voDev, prm->uiChan);
    if (!chn) {
        LOG_ERROR("Disp_drvGetDevChn error, voDev= %d, uiChan = %d", voDev, prm->uiChan);
        return -1;
    }
    if (prm->eRotate >= 4) {
        LOG_ERROR("eRotate:%d is max than 270", prm->eRotate);
        return -1;
    }
    std::lock_guard guard(chn->chnMutexHdl);
    if (chn->rotateSet) {
        LOG_WARN("the same eRotate!eRotate :%d", prm->eRotate);
        return 0;
    }
    std::lock_guard output(Disp_drvGetDev(voDev)->szLayer.layerMutexHdl);
    if (changeOutput(*chn, Disp_halRotateChn, prm->eRotate, "Disp_halRotateChn error") != 0)
        return -1;
    chn->rotateSet = 1;
    return 0;
}

i32 Disp_drvSetVideoMirror(u32 voDev, const DISP_MIRROR_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("prm error !");
        return -1;
    }
    const DISP_CHN *chn = Disp_drvGetDevChn(voDev, prm->uiChan);
    if (!chn) {
        LOG_ERROR("pDispChn error,voDev:%d,voChn:%d", voDev, prm->uiChan);
        return -1;
    }
    if (prm->eMirror >= 4) {
        LOG_ERROR("eMirror value err %d uiChan %d", prm->eMirror, prm->uiChan);
        return -1;
    }
    DISP_DEV &dev = *Disp_drvGetDev(voDev);
    i32 changed = 0;
    {
        std::lock_guard guard(dev.szLayer.layerMutexHdl);
        if (g_stDispHalDev[voDev].mirror == prm->eMirror) {
            LOG_WARN("the same mirror!eMirror :%d", prm->eMirror);
            return 0;
        }
        dsp::blacken(dev); // the path starts with what was pushed last
        changed = changeOutput(*chn, Disp_halMirrorChn, prm->eMirror, "Disp_halMirrorChn error");
        dsp::placeWindows(dev);
    }
    dsp::repeatStills(dev.szLayer);
    return changed;
}

i32 Disp_drvSetVideoRoi(u32, DISP_CROP_PRM *prm)
{
    if (dsp::turnsCapture()) {
        std::swap(prm->x, prm->y);
        std::swap(prm->w, prm->h);
    }
    return 0;
}

i32 dsp::cropSource(DISP_CHN &chn, const DISP_CROP_WINDOW &crop)
{
    const DISP_IN_MODULE &source = chn.stInModule;
    // A window without area is the whole picture, from which whoever follows the face cuts his own.
    const auto [x, y, w, h] = crop.enable && !chn.dispPtz ? crop.rect : SAL_CROP{};
    if (source.enable && source.modId == SYSTEM_MOD_ID_DUP) {
        DUP_CROP_ATTR attr = {
            .mode = 1, .x = x, .y = y, .width = w, .height = h, .start = source.started};
        DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN_CROP, &attr};
        if (DUP_askChanSetParam(chn.camera.handle, &set) != 0) {
            LOG_ERROR("set vpss rotate failed, chan=%d!!", chn.uiChan);
            return -1;
        }
    }
    chn.crop = crop;
    LOG_INFO("CropX %d CropY %d CropW %d CropH %d", x, y, w, h);
    return 0;
}

i32 Disp_drvSetVideoRegion(u32 voDev, const DISP_CROP_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("Input param error, prm = %p!!", prm);
        return -1;
    }
    if (prm->uiCnt < 1 || prm->uiCnt > DISP_CHN_NUM_MAX) {
        LOG_ERROR("Input param error,pCropParam->uiCnt = %d,DISP_DRV_MAX_DEV_NUM:%d!!", prm->uiCnt,
                  DISP_DRV_MAX_DEV_NUM);
        return -1;
    }
    DISP_CHN *chn = Disp_drvGetDevChn(voDev, prm->uiChan);
    if (!chn) {
        LOG_ERROR("pDispChn error !voDev:%d,chan:%d", voDev, prm->uiChan);
        return -1;
    }
    std::lock_guard guard(chn->chnMutexHdl);
    return dsp::cropSource(*chn, {prm->enable, {prm->x, prm->y, prm->w, prm->h}});
}

i32 Disp_drvSetDispPtz(u32 voDev, const u32 *dispPtz)
{
    if (!dispPtz) {
        LOG_ERROR("Input param error, prm = %p!!", dispPtz);
        return -1;
    }
    DISP_CHN *chn = Disp_drvGetDevChn(voDev, 0);
    if (!chn) {
        LOG_ERROR("pDispChn error !voDev:%d chan 0", voDev);
        return -1;
    }
    std::lock_guard guard(chn->chnMutexHdl);
    const DISP_IN_MODULE &source = chn->stInModule;
    if (*dispPtz && !source.enable) {
        LOG_ERROR("voDev %d voChn %d is not enable !!", voDev, chn->uiChan);
        return -1;
    }
    const u32 before = std::exchange(chn->dispPtz, *dispPtz);
    const bool isChange = (before != 0) != (*dispPtz != 0);
    if (!isChange || !source.started || source.modId != SYSTEM_MOD_ID_DUP)
        return 0;
    // The camera gives whole pictures while the channel follows the face.
    if (dsp::attachSource(*chn) == 0 && dsp::cropSource(*chn, chn->crop) == 0)
        return 0;
    chn->dispPtz = before;
    return -1;
}

i32 Disp_drvSetFbe(u32 voDev, const DISP_FBE_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("prm error ");
        return -1;
    }
    DISP_CHN *chn = Disp_drvGetDevChn(voDev, 0);
    if (!chn) {
        LOG_ERROR("pDispChn error !devChn:%d,chan 0", voDev);
        return -1;
    }
    LOG_INFO("set fbe param save %d ! white = %d, fil = %d", prm->enable, prm->white, prm->fil);
    std::lock_guard guard(chn->chnMutexHdl);
    chn->fbeEnable = prm->enable;
    chn->fbeWhite = prm->white;
    chn->fbeFil = prm->fil;
    chn->fbeGain = 1;
    chn->fbePrmNew = 1;
    return 0;
}

/** The output has only one colour space. */
i32 Disp_drvSetVideoOutCsc(u32 voDev, void *prm)
{
    if (!prm) {
        LOG_ERROR("prm error !");
        return -1;
    }
    if (!Disp_drvGetDev(voDev)) {
        LOG_ERROR("error voDev = %d!!", voDev);
        return -1;
    }
    return 0;
}

i32 Disp_drvSetVideoOut(u32 voDev, const u32 *standby)
{
    if (!standby) {
        LOG_ERROR("pDispStandbyPrm error ");
        return -1;
    }
    DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev) {
        LOG_ERROR("error voDev = %d!!", voDev);
        return -1;
    }
    i32 result = 0;
    {
        std::lock_guard guard(dev->szLayer.layerMutexHdl);
        if (*standby) {
            dsp::blacken(*dev); // what a sleeping output is given is lost: it wakes with this
            result = Disp_halStandbyStart(voDev);
        } else {
            result = Disp_halStandbyStop(voDev);
        }
    }
    dsp::repeatStills(dev->szLayer);
    if (result != 0) {
        LOG_ERROR("%s error !", *standby ? "Disp_halStandbyStart" : "Disp_halStandbyStop");
        return -1;
    }
    LOG_INFO("%s STANDBY mode !", *standby ? "enter" : "exit");
    return 0;
}
