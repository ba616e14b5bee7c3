#include "display/disp_dev.h"

#include <algorithm>
#include <span>

#include "capture/capt_geometry.h"
#include "display/disp_drv.h"
#include "display/disp_settings.h"
#include "display/disp_thread.h"
#include "display/output/disp_hal.h"
#include "display/sources/disp_fbe.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

constinit DISP_COMMON g_stDispCommon = {};

namespace {

const char *nameOf(u32 eVoDev)
{
    switch (eVoDev) {
    case DISP_OUT_MIPI:
        return "MIPI_TX";
    case DISP_OUT_HDMI:
        return "HDMI";
    default:
        return "VO_INTF_BT1120";
    }
}

/** How the panel hangs: the board's type tells it of the main one only. */
u32 rotationOf(u32 voDev)
{
    if (voDev == 0)
        return BoardTypeParse_DispRotation();
    const u32 rotation = Cpld_getVoRotate(voDev);
    return rotation <= 3 ? rotation : 0;
}

i32 restAll(DISP_DEV &dev)
{
    const std::span channels(dev.szLayer.chn, dev.szLayer.chnNum);
    if (!std::ranges::all_of(channels, [](const DISP_CHN &chn) { return chn.enable == 1; })) {
        LOG_ERROR("Disp_drvChnChangStatus is error");
        return -1; // those that run go on
    }
    for (DISP_CHN &chn : channels)
        dsp::rest(dev, chn);
    return 0;
}

/** The enhancement is made for pictures of one size: the next one gets the host's levels again. */
void forgetEnhancement(DISP_CHN &chn)
{
    std::lock_guard turn(chn.chnMutexHdl);
    Disp_drvFbeDestroy(chn.voDev);
    chn.fbePrmNew = 1;
}

} // namespace

SAL_CROP dsp::coverOf(const DISP_LAYER &layer, const DISP_CHN &chn)
{
    for (const DISP_CHN &other : layer.chn)
        if (&other != &chn && other.enable && isOver(other, chn))
            return other.stVoRegion;
    return {};
}

SAL_CROP dsp::placeInPicture(const SAL_CROP &window, u32 mirror, u32 rotate, u32 devWidth,
                             u32 devHeight)
{
    auto [x, y, w, h] = window;
    if (mirror == 1 || mirror == 3) // left and right
        x = devWidth - x - w;
    if (mirror == 2 || mirror == 3) // top and bottom
        y = devHeight - y - h;
    return turnWindow({x, y, w, h}, {devWidth, devHeight}, (4 - rotate) % 4);
}

i32 Disp_drvDevCreate(u32 voDev)
{
    if (voDev >= DISP_DRV_MAX_DEV_NUM) {
        LOG_ERROR("voDev error !voDev:%d,DISP_DRV_MAX_DEV_NUM:%d", voDev, DISP_DRV_MAX_DEV_NUM);
        return -1;
    }
    if (Disp_drvGetDev(voDev)) // since a start that failed later
        return 0;
    g_stDispCommon.dev[voDev].voDev = voDev;
    g_stDispCommon.devCnt = voDev + 1;
    LOG_INFO("Vo Dev %d Create Success !", voDev);
    return 0;
}

i32 Disp_drvInit(u32 voDev, const DISP_DEV_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pstVoInfoPrm error");
        return -1;
    }
    DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev) {
        LOG_ERROR("error voDev = %d, devMaxCnt = %d!!", voDev, Disp_drvGetDevCnt());
        return -1;
    }
    if (dev->enable) {
        if (dev->width == prm->width && dev->height == prm->height) {
            LOG_WARN("Vo Dev %d Init Success !", voDev);
            return 0;
        }
        if (Disp_drvDeInit(voDev) != 0) {
            LOG_ERROR("Disp_drvDeInit error dev %d !!!", voDev);
            return -1;
        }
    }

    DISP_HAL_DEV_PRM output = {};
    output.width = prm->width;
    output.height = prm->height;
    output.fps = prm->frameRate;
    output.eVoDev = prm->eVoDev;
    if (Disp_halCreateDev(voDev, &output) != 0) {
        LOG_ERROR("voDev %d !!!", voDev);
        return -1;
    }
    dev->width = prm->width;
    dev->height = prm->height;
    dev->fps = prm->frameRate;
    dev->eVoDev = prm->eVoDev;
    LOG_INFO("voDev %d  W %d H %d eVoDev %s !!!", voDev, dev->width, dev->height,
             dev->eVoDev == DISP_OUT_LCD ? "VO_DEV_LCD" : "VO_DEV_CVBS");
    LOG_INFO("VoDev %d eVoDev %s fps %d ", voDev, nameOf(dev->eVoDev), dev->fps);
    dev->enable = 1;
    LOG_INFO("Vo Dev %d Init Success !", voDev);
    return 0;
}

i32 Disp_drvDeInit(u32 voDev)
{
    DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev) {
        LOG_ERROR("error voDev = %d!!", voDev);
        return -1;
    }
    DISP_LAYER &layer = dev->szLayer;
    if (dev->enable) {
        if (restAll(*dev) != 0)
            return -1;
        if (voDev == 0)
            forgetEnhancement(layer.chn[0]);
        dev->enable = 0;
    }
    std::lock_guard guard(layer.layerMutexHdl);
    if (Disp_halDeleteDev(voDev) != 0) {
        LOG_ERROR("voDev %d !!!", voDev);
        return -1; // the next call tries it again
    }
    LOG_INFO("Vo Dev %d DeInit Success !", voDev);
    return 0;
}

i32 Disp_drvVoChnTskInit(u32 voDev, const DISP_DEV_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pstVoInfoPrm error");
        return -1;
    }
    DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev) {
        LOG_ERROR("pDispDev error");
        return -1;
    }
    if (!dev->enable) {
        LOG_ERROR("status error");
        return -1;
    }
    if (prm->chnCnt < 1 || prm->chnCnt > DISP_CHN_NUM_MAX) {
        LOG_ERROR("voChnCnt error,voChnCnt:%d,DISP_CHN_NUM_MAX:%d", prm->chnCnt, DISP_CHN_NUM_MAX);
        return -1;
    }
    for (u32 i = dev->szLayer.chnNum; i < prm->chnCnt; i++) {
        DISP_CHN &chn = dev->szLayer.chn[i];
        chn.voDev = voDev;
        chn.uiChan = i;
        chn.rotate = rotationOf(voDev);
        chn.thread.park();
        if (chn.thread.start(Disp_drvThrMain, &chn) != 0) {
            LOG_ERROR("pDispChn error !");
            return -1;
        }
        dev->szLayer.chnNum = i + 1;
    }
    Disp_drvInitVideoRotate(voDev);
    LOG_INFO("voDev %d Chn Tsk Init Success !", voDev);
    return 0;
}

u32 Disp_drvGetDevCnt()
{
    return g_stDispCommon.devCnt;
}

DISP_DEV *Disp_drvGetDev(u32 voDev)
{
    return voDev < g_stDispCommon.devCnt ? &g_stDispCommon.dev[voDev] : nullptr;
}

DISP_CHN *Disp_drvGetDevChn(u32 voDev, u32 uiChan)
{
    DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev) {
        LOG_ERROR("voDev %d voChn %d is disable !", voDev, uiChan);
        return nullptr;
    }
    return uiChan < dev->szLayer.chnNum ? &dev->szLayer.chn[uiChan] : nullptr;
}

u32 Disp_drvGetDevChnMaxCnt(u32 voDev)
{
    const DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev) {
        LOG_ERROR("voDev %d is error !", voDev);
        return 0;
    }
    return dev->szLayer.chnNum;
}

i32 Disp_drvChnCtrl(DISP_CHN *chn, u32 enable)
{
    if (!chn)
        return -1;
    chn->enable = enable;
    if (enable)
        chn->thread.wake();
    else
        chn->thread.park();
    return 0;
}

i32 Disp_drvChnChangStatus(DISP_CHN *chn, u32 from, u32 to)
{
    return chn && chn->enable == from ? Disp_drvChnCtrl(chn, to) : -1;
}
