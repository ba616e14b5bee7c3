// The devices of frame distribution on the SoC's video-processing unit.
#include "vproc/dup_hal.h"

#include "capture/capt_geometry.h"
#include "capture/vi_isif.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "soc/capture.h"
#include "soc/processing.h"
#include "soc/video_decoder.h"
#include "vproc/dup_device.h"
#include "vproc/dup_hal_chn.h"

LOG_SOURCE("DSP", "dup_hal");

namespace {

/** The device that each ISP feeds, for the switch between one and two exposures a picture. */
struct VPROC_SHDR_CTRL {
    std::atomic<u32> wdrMode;
    u32 controlPath;
    u32 outputPath;
};

VPROC_SHDR_CTRL g_stVproShdrCtrl[DUP_ISP_COUNT];

/** Brings up the device of an object, or what a failure has left to do. */
i32 initModule(u32 idx, DUP_HAL_MODULE *hal, u32 width, u32 height, bool isRear)
{
    if (!hal->prm)
        *hal = {idx, dsp::allocRecord<DUP_HAL_MOD_PRM>(isRear ? "Dup" : "DupModPrm")};
    DUP_HAL_MOD_PRM *prm = hal->prm;
    if (!prm) {
        LOG_ERROR("create pstDupHalModPrm error ");
        return -1;
    }
    prm->isRear = isRear;
    if (Dup_halInitDefAttr(width, height, prm, dsp::ddrOfObject(idx)) != 0)
        return -1;
    if (!isRear && prm->isp < DUP_ISP_COUNT) {
        VPROC_SHDR_CTRL &device = g_stVproShdrCtrl[prm->isp];
        device.wdrMode = VI_WDR_LINEAR;
        device.controlPath = prm->controlPath;
        device.outputPath = prm->chn[0].path;
    }
    return 0;
}

const DUP_HAL_CHN *findChannel(const DUP_HAL_MODULE *hal, u32 ch)
{
    if (ch >= DUP_MAX_CHN)
        LOG_ERROR("uiOutChn %u is large than %d!!!", ch, DUP_MAX_CHN);
    else if (!hal || !hal->prm)
        LOG_ERROR("Dup Hal Module is NULL !!!");
    else
        return &hal->prm->chn[ch];
    return nullptr;
}

/** Lets another unit take a channel's pictures, in its own size. */
i32 bindOutput(DUP_HAL_MODULE *hal, u32 ch, u32 peerInput)
{
    LOG_WARN("Attention please!for this bind,vproc as the src!");
    const DUP_HAL_CHN &chn = hal->prm->chn[ch];
    DUP_CHN_ATTR attr = {.sourcePath = hal->prm->chn[0].path};
    if (i32 ret = Dup_halVprocSetChnAttr(dsp::channelKind(ch), chn.path, &attr)) {
        LOG_ERROR("Dup_halVpssSetChnAttr error %d,0x%x!!!", ret, chn.path);
        return -1;
    }
    if (i32 ret = hd_videoproc_bind(chn.outId, peerInput)) {
        LOG_ERROR("vproc bind err! ret %d vprocout 0x%x dispin 0x%x", ret, chn.outId, peerInput);
        return -1;
    }
    if (i32 ret = Dup_halStartChn(hal, ch)) {
        LOG_ERROR("vproc start err! ret %d vprocpath 0x%x ", ret, chn.path);
        if (i32 unbound = hd_videoproc_unbind(chn.outId))
            LOG_ERROR("vproc clear bind status! ret %d vprocout 0x%x", unbound, chn.outId);
        return -1;
    }
    return 0;
}

/** Lets a device take the pictures of a camera or a decoder. */
i32 bindInput(u32 input, const DUP_BIND_PRM &source)
{
    LOG_WARN("Attention please! for this bind,vproc as the dest!");
    if (input == 0 || source.chnIdx == 0) {
        LOG_ERROR("err,at least one parm is NULL! pstBindPrm->chnIdx:0x%x chnIdx:0x%x ",
                  source.chnIdx, input);
        return -1;
    }
    if (source.modId == SYSTEM_MOD_ID_CAPT) {
        LOG_WARN("vcap:0x%x will bind to vproc:0x%x!", source.chnIdx, input);
        if (i32 ret = hd_videocap_bind(source.chnIdx, input)) {
            LOG_ERROR("hd_videocap_bind failed ret %x vcap %x vprocGroup %x", ret, source.chnIdx,
                      input);
            return -1;
        }
    } else if (source.modId == SYSTEM_MOD_ID_VDEC) {
        LOG_WARN("vdec:0x%x will bind to vproc:0x%x!", source.chnIdx, input);
        if (i32 ret = hd_videodec_bind(source.chnIdx, input)) {
            LOG_ERROR("hd_videodec_bind failed ret %x vcap %x vprocGroup 0x%x", ret, source.chnIdx,
                      input);
            return -1;
        }
    } else {
        LOG_ERROR("this bind src NOT SUPPORT!!!src out_id: 0x%x vproc in_id: 0x%x", source.chnIdx,
                  input);
    }
    return 0;
}

} // namespace

i32 Dup_halCreateMod(u32 idx, DUP_HAL_MODULE *hal, const DUP_HAL_CREATE_PRM *create)
{
    if (!hal || !create) {
        LOG_ERROR("handle is %p ", hal);
        return -1;
    }
    if (initModule(idx, hal, create->width, create->height, false) != 0)
        return -1;
    DUP_BIND_PRM source = {.modId = create->isFromDecoder ? SYSTEM_MOD_ID_VDEC : SYSTEM_MOD_ID_CAPT,
                           .chnIdx = create->port,
                           .bindType = DUP_BIND_INPUT};
    LOG_WARN("before dup bind %s chnIdx:0x%x  bindType:%d", create->isFromDecoder ? "vdec" : "vcap",
             source.chnIdx, source.bindType);
    if (Dup_halBindChn(hal, hal->prm->inputId, &source) != 0) {
        LOG_ERROR("Dup Capt Bind to Vpss Failed !!!");
        return -1;
    }
    if (Dup_halStartChn(hal, 0) != 0)
        LOG_WARN("start extchn  error");
    LOG_INFO("Dup %d Create Success !!!", idx);
    return 0;
}

i32 Dup_halCreateModAndBind(u32 idx, DUP_HAL_MODULE *hal, DUP_HAL_MODULE *srcHal, u32 srcOutChn,
                            const DUP_HAL_REAR_PRM *create)
{
    if (!hal || !srcHal) {
        LOG_ERROR("dup handle is %p, src handle is %p ", hal, srcHal);
        return -1;
    }
    if (!create) {
        LOG_ERROR("input args is %p ", create);
        return -1;
    }
    if (Dup_halResetOutChnAttr(srcHal, srcOutChn, dsp::ddrOfObject(idx)) != 0) {
        LOG_ERROR("Dup_halResetOutChnAttr failed. src idx %d", srcOutChn);
        return -1;
    }
    if (initModule(idx, hal, create->width, create->height, true) != 0)
        return -1;
    DUP_BIND_PRM bind = {
        .modId = SYSTEM_MOD_ID_DUP, .chnIdx = hal->prm->inputId, .bindType = DUP_BIND_OUTPUT};
    if (Dup_halBindChn(srcHal, srcOutChn, &bind) != 0) {
        LOG_ERROR("Dup Capt Bind to Vpss Failed !!!");
        return -1;
    }
    DUP_OUT_ATTR attr = {.width = create->width,
                         .height = create->height,
                         .fpsDst = 1,
                         .fpsSrc = 1,
                         .dir = create->rotation};
    if (Dup_halSetOutChnAttr(srcHal, srcOutChn, &attr) != 0) {
        LOG_ERROR("Dup_halSetOutChnAttr failed.");
        Dup_halUnbindChn(srcHal, srcOutChn, &bind); // the next start binds it again
        return -1;
    }
    return 0;
}

i32 Dup_halDeleteMod(DUP_HAL_MODULE *hal)
{
    if (!hal || !hal->prm) {
        LOG_ERROR("!!!");
        return -1;
    }
    SAL_allocMemFree(hal->prm);
    hal->prm = nullptr;
    return 0;
}

i32 Dup_halGetVprocPath(const DUP_HAL_MODULE *hal, u32 ch)
{
    const DUP_HAL_CHN *chn = findChannel(hal, ch);
    return chn ? chn->path : -1;
}

i32 Dup_halGetVprocOut(const DUP_HAL_MODULE *hal, u32 ch)
{
    const DUP_HAL_CHN *chn = findChannel(hal, ch);
    return chn ? chn->outId : -1;
}

i32 Dup_halBindChn(DUP_HAL_MODULE *hal, u32 port, const DUP_BIND_PRM *prm)
{
    if (!hal) {
        LOG_ERROR("pstDupHalModule %p", hal);
        return -1;
    }
    if (!hal->prm) {
        LOG_ERROR("!!!");
        return -1;
    }
    switch (prm->bindType) {
    case DUP_BIND_OUTPUT:
        return bindOutput(hal, port, prm->chnIdx);
    case DUP_BIND_INPUT:
        return bindInput(port, *prm);
    }
    LOG_ERROR("bind type %d error ", prm->bindType);
    return -1;
}

i32 Dup_halUnbindChn(DUP_HAL_MODULE *hal, u32 port, const DUP_BIND_PRM *prm)
{
    if (!hal) {
        LOG_ERROR("pstDupHalModule %p", hal);
        return -1;
    }
    if (prm->bindType == DUP_BIND_OUTPUT) {
        const DUP_HAL_CHN &chn = hal->prm->chn[port];
        if (i32 ret = Dup_halStopChn(hal, port)) {
            LOG_ERROR("vproc stop err! ret %d vprocpath 0x%x ", ret, chn.path);
            return -1;
        }
        if (i32 ret = hd_videoproc_unbind(chn.outId)) {
            LOG_ERROR("vproc unbind err! ret %d vprocout 0x%x", ret, chn.outId);
            return -1;
        }
    } else if (prm->bindType == DUP_BIND_INPUT) {
        if (port && prm->chnIdx) {
            if (i32 ret = hd_videocap_unbind(prm->chnIdx)) {
                LOG_ERROR("hd_videocap_unbind ret %d vcap 0x%x", ret, prm->chnIdx);
                return -1;
            }
        }
        LOG_INFO("bind catp 0x%x vproc 0x%x", prm->chnIdx, port);
    } else {
        LOG_ERROR("bind type %d error ", prm->bindType);
    }
    return 0;
}

i32 Dup_halSetInMirror(DUP_HAL_MODULE *hal, u32 mode)
{
    if (!hal || !hal->prm) {
        LOG_ERROR("Dup Hal Module is NULL !!!");
        return -1;
    }
    dsp::ViewChange change;
    if (Dup_halStopChn(hal, 0) != 0)
        LOG_ERROR("DUP chan %d stop failed!", 0);
    i32 ret = dsp::mirrorInput(hal->prm->chn[0].path, mode);
    if (Dup_halStartChn(hal, 0) != 0) // also after a failure: all channels need it
        LOG_ERROR("DUP chan %d start failed!", 0);
    return ret;
}

i32 Dup_halSetWdrMode(u32 isp, u32 wdrMode)
{
    if (isp >= DUP_ISP_COUNT) {
        LOG_ERROR("not enough chan");
        return -1;
    }
    VPROC_SHDR_CTRL &device = g_stVproShdrCtrl[isp];
    SOC_PROCESSING_CTRL ctrl;
    if (i32 ret = hd_videoproc_get(device.controlPath, HD_VIDEOPROC_PARAM_CTRL, &ctrl)) {
        LOG_ERROR("hd_videoproc_get HD_VIDEOPROC_PARAM_CTRL failed! %d 0x%x", ret,
                  device.controlPath);
        return -1;
    }
    ctrl.function &= ~SOC_PROCESSING_SHDR;
    if (wdrMode == VI_WDR_SHDR)
        ctrl.function |= SOC_PROCESSING_SHDR;
    if (i32 ret = hd_videoproc_set(device.controlPath, HD_VIDEOPROC_PARAM_CTRL, &ctrl)) {
        LOG_ERROR("hd_videoproc_set HD_VIDEOPROC_PARAM_CTRL failed! %d 0x%x", ret,
                  device.controlPath);
        return -1;
    }
    if (i32 ret = hd_videoproc_start(device.outputPath)) {
        LOG_ERROR("vproc start err! ret %d vprocpath 0x%x ", ret, device.outputPath);
        return -1;
    }
    device.wdrMode = wdrMode;
    return 0;
}

i32 Dup_halGetWdrStatus(u32 isp, u32 *isOn)
{
    if (isp >= DUP_ISP_COUNT || !isOn) {
        LOG_ERROR("not enough chan %d %p", isp, isOn);
        return -1;
    }
    u32 wdrMode = g_stVproShdrCtrl[isp].wdrMode;
    *isOn = wdrMode == VI_WDR_SHDR;
    if (wdrMode != VI_WDR_LINEAR && wdrMode != VI_WDR_SHDR) {
        LOG_ERROR("wdrMode unknown %d !", wdrMode);
        return -1;
    }
    return 0;
}
