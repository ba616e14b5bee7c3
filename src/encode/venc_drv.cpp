// The table of encoder channels and their life: claim, create, change, delete.
#include "encode/venc_drv.h"

#include <algorithm>
#include <bit>
#include <memory>

#include "encode/sources/venc_source.h"
#include "encode/text/osd_refresh.h"
#include "encode/venc_mp4.h"
#include "encode/venc_thread.h"
#include "pack/vca_venc.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/init_para.h"
#include "vproc/eif_drv.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

VENC_DRV_CTRL gstVencDrvCtrl;

namespace {

u32 packTypeOf(u32 sub)
{
    return sub == MAIN_STREAM_CHN  ? gstVencDrvCtrl.PackType
           : sub == SUB_STREAM_CHN ? gstVencDrvCtrl.subPackType
                                   : gstVencDrvCtrl.thirdPackType;
}

VENC_CHN *findClaimed(u32 dev, u32 sub)
{
    for (VENC_CHN &chn : gstVencDrvCtrl.chn)
        if (gstVencDrvCtrl.slotMask & 1 << chn.slot && chn.DevChan == dev && chn.SubChan == sub)
            return &chn;
    return nullptr;
}

/** What the SoC codes: a picture of the host has a size of its own. */
VENC_CHN_PRM codedPrm(const VENC_CHN &chn, const VENC_CHN_PRM &prm)
{
    VENC_CHN_PRM coded = prm;
    if (chn.DataRecvMode == VENC_MODE_INSERT_YUV) {
        coded.width = chn.userPic.width;
        coded.height = chn.userPic.height;
    }
    return coded;
}

/** The SoC's side of a channel, with its source. */
i32 startSoc(VENC_CHN &chn, const VENC_CHN_PRM &prm)
{
    VENC_CHN_PRM coded = codedPrm(chn, prm);
    if (Venc_halCreateChn(chn.slot, chn.DataRecvMode, &coded, 1) != 0) {
        LOG_ERROR("Venc_halCreateChn fail!!!");
        Venc_halDeleteChn(chn.slot);
        return -1;
    }
    Venc_drvSavePrm(&chn.prm, &prm);
    if (Venc_drvGetDataSource(&chn) != 0) {
        LOG_ERROR("VencHal_drvStart err !!!");
        Venc_halDeleteChn(chn.slot);
        return -1;
    }
    dsp::refreshFirstText(chn);
    if (Venc_halStartChn(chn.slot) != 0) {
        if (Venc_drvPutDataSource(&chn) != 0)
            LOG_ERROR("Venc_drvPutDataSource err !!!");
        Venc_halDeleteChn(chn.slot);
        LOG_ERROR("Venc_halStartChn err !!!");
        return -1;
    }
    return 0;
}

} // namespace

bool dsp::areGiven(std::initializer_list<const void *> inputs)
{
    bool isComplete = std::ranges::count(inputs, nullptr) == 0;
    if (!isComplete)
        LOG_ERROR("empty input !!!");
    return isComplete;
}

VENC_CHN *dsp::findVencChannel(u32 dev, u32 sub)
{
    MutexGuard guard(gstVencDrvCtrl.tableLock);
    return findClaimed(dev, sub);
}

// --- Life of a channel -------------------------------------------------------------------------

i32 Venc_drvInit()
{
    std::construct_at(&gstVencDrvCtrl);
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    gstVencDrvCtrl.PackType = para->mainPackFlag;
    gstVencDrvCtrl.subPackType = gstVencDrvCtrl.thirdPackType = para->subPackFlag;
    if (SAL_mutexCreate(SAL_MUTEX_NORMAL, &gstVencDrvCtrl.tableLock) != 0)
        return -1;
    for (u32 slot = 0; slot < VENC_CHN_MAX; slot++)
        gstVencDrvCtrl.chn[slot].slot = slot;
    for (VENC_ROUTE &route : gstVencDrvCtrl.routes)
        if (SAL_mutexCreate(SAL_MUTEX_NORMAL, &route.lock) != 0)
            return -1;

    if (Vca_vencMakeAlgPackInit() != 0) {
        LOG_ERROR("Vca_vencMakeAlgPackInit err!");
        return -1;
    }
    if (Venc_halInit() != 0) {
        LOG_ERROR("VencHal_drvInit err!");
        return -1;
    }
    return 0;
}

i32 Venc_drvAddChan(u32 dev, u32 sub, const VENC_CHN_PRM *prm, VENC_CHN **out)
{
    if (!dsp::areGiven({out, prm}))
        return -1;
    dsp::MutexGuard guard(gstVencDrvCtrl.tableLock);
    u32 slot = std::countr_one(gstVencDrvCtrl.slotMask);
    if (slot >= VENC_CHN_MAX) {
        LOG_ERROR("not enough Chan");
        return -1;
    }
    VENC_CHN &chn = gstVencDrvCtrl.chn[slot];
    chn.DevChan = dev;
    chn.SubChan = sub;
    chn.prm = *prm;
    chn.DataRecvMode = dsp::liveDataMode(chn);

    u32 packing = packTypeOf(sub);
    VENC_PACK_FLAGS flags = {};
    flags.ps = (packing & STREAM_PACK_PS) != 0;
    flags.rtp = (packing & STREAM_PACK_RTP) != 0;
    flags.mp4 = (packing & STREAM_PACK_MP4) != 0;
    if (Venc_drvPackCreate(dev, sub, &flags, &chn.packers) != 0) {
        LOG_ERROR("Venc_drvPackCreate err !!!");
        return -1;
    }
    gstVencDrvCtrl.slotMask |= 1 << slot;
    *out = &chn;
    return 0;
}

i32 Venc_drvCreate(VENC_CHN *chn, const VENC_CHN_PRM *prm)
{
    if (!dsp::areGiven({chn, prm}))
        return -1;
    if (chn->IsTaskRun()) {
        LOG_WARN("tsk is running or started");
        return 0;
    }
    auto prepare = [&] {
        if (dsp::isSemiDigital35())
            chn->DataRecvMode = dsp::liveDataMode(*chn);
        return startSoc(*chn, *prm);
    };
    if (chn->thread.start(Venc_drvThrMain, chn, {.prepare = prepare}) != 0)
        return -1;
    LOG_WARN("Venc Dev %d Chan %d Create", chn->DevChan, chn->SubChan);
    return 0;
}

i32 Venc_drvDelete(VENC_CHN *chn)
{
    if (!dsp::areGiven({chn}))
        return -1;
    if (!chn->IsTaskRun()) {
        LOG_WARN("Tsk is not Running !!!");
        return 0;
    }
    chn->thread.stop();
    return 0;
}

void dsp::closeVencChannel(VENC_CHN &chn)
{
    // Goes on whatever fails.
    if (Venc_drvBackOut(&chn, 1) != 0)
        LOG_ERROR("mp4 Venc_drvBackOut err !!!");
    if (Venc_halStopChn(chn.slot) != 0)
        LOG_ERROR("Venc_halStopChn err");
    if (Venc_drvPutDataSource(&chn) != 0)
        LOG_ERROR("Venc_drvPutDataSource err !!!");
    if (Venc_halDeleteChn(chn.slot) != 0)
        LOG_ERROR("VENC Delete fail!");
    if (chn.DataRecvMode == VENC_MODE_FUSION) // the next start shows the camera
        chn.DataRecvMode = chn.liveMode;
    LOG_WARN("Venc Dev %d Chan %d delete", chn.DevChan, chn.SubChan);
    chn.fpsStat = {};
    chn.isMp4Recording = 0;
}

// --- Parameters --------------------------------------------------------------------------------

u32 Venc_drvIsNeedRebuild(const VENC_CHN *chn, const VENC_CHN_PRM *prm)
{
    if (!dsp::areGiven({chn, prm}))
        return 0;
    if (chn->prm.videoType == prm->videoType && chn->prm.width == prm->width)
        return 0;
    LOG_WARN("venc videoType is change %u -> %u with %d ->%d ", chn->prm.videoType, prm->videoType,
             chn->prm.width, prm->width);
    return 1;
}

i32 Venc_drvRebuild(VENC_CHN *chn, const VENC_CHN_PRM *prm)
{
    VENC_CHN_PRM last = chn->prm; // the creation replaces them, also when it fails
    Venc_drvDelete(chn);
    if (Venc_drvCreate(chn, prm) != 0) {
        LOG_ERROR("Venc_drvCreate Failed!");
        Venc_drvCreate(chn, &last);
        return -1;
    }
    return 0;
}

i32 Venc_drvSetPrm(VENC_CHN *chn, const VENC_CHN_PRM *prm, u32 applyFlag)
{
    if (!dsp::areGiven({chn, prm}))
        return -1;
    if (!chn->IsTaskRun()) {
        LOG_WARN("Chan is not Created ");
        return 0;
    }
    VENC_ROUTE *route = &gstVencDrvCtrl.routes[chn->DevChan];
    bool isRouted = chn->DataRecvMode == VENC_MODE_ROUTE;
    if (isRouted && Venc_drvDelToSrcRoute(chn->SubChan, &chn->slot, route) != 0) {
        LOG_ERROR("Venc Frame Out Put Source err !!!");
        return -1;
    }
    VENC_CHN_PRM coded = codedPrm(*chn, *prm);
    if (Venc_halSetEncPrm(chn->slot, chn->DataRecvMode, &coded) != 0) {
        LOG_ERROR("SetParam err !!!");
        return -1;
    }
    if (isRouted && Venc_drvAddToSrcRoute(chn, route) != 0) {
        LOG_ERROR("Venc Frame Out Put Source err !!!");
        return -1;
    }
    if (chn->DataRecvMode == VENC_MODE_BIND && Venc_drvSetEncCrop(chn, prm, 1, applyFlag) != 0) {
        LOG_ERROR("Venc_drvSetEncCrop err !!!");
        return -1;
    }
    return 0;
}

i32 Venc_drvSwitchPrm(VENC_CHN *chn, const VENC_CHN_PRM *prm)
{
    if (Venc_drvStopRecvStream(chn) != 0) {
        LOG_ERROR("Venc_drvStopRecvStream Failed!");
        return -1;
    }
    VENC_CHN_PRM last = chn->prm;
    Venc_drvSavePrm(&chn->prm, prm); // the route scales to them
    if (Venc_drvSetPrm(chn, prm, 1) == 0 && Venc_drvStartRecvStream(chn) == 0)
        return 0;
    // Some of it may have been changed: only a new channel is sure to be as before.
    LOG_ERROR("Venc_drvSetPrm Failed, use last prm!!!");
    Venc_drvSavePrm(&chn->prm, &last);
    if (Venc_drvRebuild(chn, &last) != 0)
        LOG_ERROR("Venc_drvSetPrm Failed!");
    return -1;
}

i32 Venc_drvSavePrm(VENC_CHN_PRM *dst, const VENC_CHN_PRM *src)
{
    if (!dsp::areGiven({dst, src}))
        return -1;
    {
        dsp::MutexGuard guard(gstVencDrvCtrl.tableLock); // others read a channel's parameters
        *dst = *src;
    }
    LOG_WARN("set w %d h %d standard %d videoType %d", src->width, src->height, src->standard,
             src->videoType);
    return 0;
}

i32 Venc_drvSetDefaultPrm(VENC_CHN_PRM *prm)
{
    if (!dsp::areGiven({prm}))
        return -1;
    *prm = {};
    prm->width = 1280;
    prm->height = 720;
    prm->quality = 30;
    prm->fps = dsp::cameraFrameRate();
    prm->gop = 2 * prm->fps;
    prm->standard = SystemPrm_getSysVideoFormat() != 0;
    prm->bpsType = 1;
    prm->bps = 0x400000;
    prm->videoType = VIDEO_ENC_TYPE_H264;
    return 0;
}

i32 Venc_drvSetDefaultPrivPrm(VENC_PRIV_PRM *priv)
{
    if (!dsp::areGiven({priv}))
        return -1;
    *priv = {};
    priv->type = VENC_PRIV_PACKETS;
    priv->value = 1;
    return 0;
}

i32 Venc_drvSetPrivPrm(VENC_CHN *chn, const VENC_PRIV_PRM *priv)
{
    if (!chn || !priv) {
        LOG_ERROR("input param is NULL!");
        return -1;
    }
    chn->privType = priv->type;
    chn->privValue = priv->value;
    return 0;
}

i32 Venc_drvRequestIDR(VENC_CHN *chn)
{
    if (!dsp::areGiven({chn}))
        return -1;
    if (Venc_halRequestIDR(chn->slot) != 0) {
        LOG_ERROR("ForceIFrame err !!!");
        return -1;
    }
    return 0;
}

i32 Venc_drvInitMem(VENC_CHN *chn, u32 width, u32 height)
{
    constexpr u32 fusionWidth = 640, fusionHeight = 480;
    if (!chn) {
        LOG_ERROR("handle is NULL!!!");
        return -1;
    }
    VENC_FUSION_BUF &fusion = chn->fusion;
    fusion.width = fusionWidth;
    fusion.height = fusionHeight;
    fusion.bufSize = fusionWidth * fusionHeight * 3 / 2;
    u64 size = u64(width) * height * 3 / 2;
    if (size > fusion.bufSize) {
        LOG_ERROR("down pic size(%llu) is too large than buf size(%d) !!!", size, fusion.bufSize);
        return -1;
    }
    if (fusion.isMade)
        return 0;
    if (Venc_halFusionAllocVencBuf(&fusion) != 0) {
        LOG_ERROR("Create Hal Mem Buff Failed !!!");
        return -1;
    }
    fusion.isMade = 1;
    LOG_WARN("init Hal Mem Buff w %d, h %d !!!", width, height);
    return 0;
}

i32 Venc_drvSelect(VENC_CHN *chn, u32 milliseconds)
{
    if (!chn) {
        LOG_ERROR("empty input ");
        return -1;
    }
    return chn->thread.turn(milliseconds) ? 0 : -1;
}

// --- What others ask ---------------------------------------------------------------------------

i32 Venc_drvGetVencInport(u32 dev, u32 sub, u32 *slot, u32 *inPort)
{
    dsp::MutexGuard guard(gstVencDrvCtrl.tableLock);
    const VENC_CHN *chn = findClaimed(dev, sub);
    if (!chn)
        return -1;
    *slot = chn->slot;
    if (Venc_halGetChan(chn->slot, inPort) != 0) {
        LOG_ERROR("VencHal_drvGetChan err !!!");
        return -1;
    }
    return 0;
}

i32 Venc_drvGetVprocPath(u32 dev, u32 sub, u32 *path)
{
    dsp::MutexGuard guard(gstVencDrvCtrl.tableLock);
    const VENC_CHN *chn = findClaimed(dev, sub);
    if (!chn)
        return -1;
    if (chn->DataRecvMode == VENC_MODE_INSERT_YUV) {
        *path = 0; // its pictures come from the host
        return 0;
    }
    if (chn->DataRecvMode != VENC_MODE_ROUTE) {
        if (Dup_drvGetVprocPath(chn->dupHandles[chn->isInfrared], path) != 0) {
            LOG_ERROR("DUP_getVprocPath err !!!");
            return -1;
        }
        return 0;
    }
    const VENC_ROUTE &route = gstVencDrvCtrl.routes[dev];
    if (!route.isCreated) {
        LOG_ERROR("Chan %d[%d] Used Route, But Not Created !!!", dev, sub);
        return -1;
    }
    *path = route.proc.outPaths[sub];
    return 0;
}

i32 Venc_drvGetPrm(u32 dev, u32 sub, VENC_CHN_PRM *out)
{
    dsp::MutexGuard guard(gstVencDrvCtrl.tableLock);
    if (const VENC_CHN *chn = findClaimed(dev, sub))
        *out = codedPrm(*chn, chn->prm);
    return 0;
}

// --- Image fusion ------------------------------------------------------------------------------

i32 Venc_drvEifIsStarted()
{
    return dsp::isFusing() ? 0 : -1;
}

i32 Venc_drvStartEifJob()
{
    return 0;
}

i32 Venc_drvEndEifJob()
{
    return 0;
}

i32 Venc_drvSetJobPrm(u32)
{
    return 0;
}

i32 Venc_drvEifCreate()
{
    return 0;
}

i32 Venc_drvEifDelete()
{
    return 0;
}

void DBG_switchWlOrIrCamera()
{
}
