#include "display/disp_source.h"

#include <algorithm>

#include "display/disp_drv.h"
#include "display/disp_settings.h"
#include "display/output/disp_hal.h"
#include "display/sources/disp_dec_drv.h"
#include "display/sources/disp_dup_drv.h"
#include "platform/log.h"
#include "soc/memory.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

namespace {

/** A kind of source, and how a channel gets, uses and returns one. */
struct SourceKind {
    u32 modId;
    const char *name;
    i32 (*ask)(DISP_CHN *chn, u32 addr);
    i32 (*put)(DISP_CHN *chn); // NULL: the channel keeps what it has got
    i32 (*set)(DISP_CHN *chn);
    i32 (*rest)(DISP_CHN *chn); // NULL: it goes on unseen
    i32 (*bind)(DISP_CHN *chn);
    i32 (*unbind)(DISP_CHN *chn);
    const char *listing; // log line
};

constexpr SourceKind kinds[] = {
    {SYSTEM_MOD_ID_VDEC, "Vdec", Disp_drvAskHandleVdec, Disp_drvPutVdec, Disp_drvSetChnVdec,
     nullptr, Disp_halBindVdec, Disp_halUnBindVdec,
     "voDev %d voChn %d Input Module < Vdec chn %d Alg %d >"},
    {SYSTEM_MOD_ID_DUP, "Dup", Disp_drvAskHandleDup, nullptr, Disp_drvSetChnDup, Disp_drvRestDup,
     Disp_halBindDup, Disp_halUnBindDup, "voDev %d voChn %d Input Module < Vi chn %d Alg %d >"},
};

/** NULL for a still picture. */
const SourceKind *kindOf(u32 modId)
{
    auto kind = std::ranges::find(kinds, modId, &SourceKind::modId);
    return kind == std::end(kinds) ? nullptr : kind;
}

i32 enableOutput(u32 voDev)
{
    std::lock_guard guard(Disp_drvGetDev(voDev)->szLayer.layerMutexHdl);
    if (Disp_halEnableChn(voDev) == 0)
        return 0;
    LOG_ERROR("Disp_halEnableChn error");
    return -1;
}

/**
 * A running channel shows its source at once, another one from its start on. One that can't be
 * shown is given back, so that the host can choose it again.
 */
i32 showSource(DISP_CHN &chn)
{
    if (!chn.enable)
        return 0;
    if (dsp::attachSource(chn) != 0 || enableOutput(chn.voDev) != 0) {
        Disp_drvRelease(&chn);
        return -1;
    }
    chn.thread.wake(); // from the pause after a failure
    return 0;
}

i32 Disp_drvGetHandle(DISP_CHN &chn, u32 addr, u32 inModule)
{
    LOG_INFO("GetHandle");
    const SourceKind *kind = kindOf(inModule);
    if (!kind) {
        LOG_ERROR("pDispChn->stInModule.modId is error");
        return -1;
    }
    if (kind->ask(&chn, addr) != 0) {
        LOG_ERROR("Disp_drvAskHandle%s error !", kind->name);
        return -1;
    }
    chn.stInModule.enable = 1;
    chn.stInModule.modId = inModule;
    chn.stInModule.addr = addr;
    return showSource(chn);
}

i32 Disp_drvSetInModule(DISP_CHN &chn, u32 addr, u32 alg, u32 inModule)
{
    LOG_INFO("dup in module");
    const DISP_LAST_SOURCE last = Disp_drvProcLast(&chn, addr, alg, inModule);
    if (last == DISP_LAST_SOURCE_KEPT)
        return 0;
    if (last == DISP_LAST_SOURCE_FAILED) {
        LOG_ERROR("Disp_drvRelease is error !");
        return -1;
    }
    if (Disp_drvGetHandle(chn, addr, inModule) != 0) {
        LOG_ERROR("Disp_drvGetHandleVdec error !");
        return -1;
    }
    chn.stInModule.alg = alg;
    chn.isStillShown = 0;
    return 0;
}

bool hasDecoder(const DISP_CHN *chn)
{
    if (chn && chn->stInModule.pVdecHandle)
        return true;
    LOG_ERROR("%s", chn ? "pHandle error!" : "pDispChn error!");
    return false;
}

} // namespace

i32 dsp::attachSource(DISP_CHN &chn)
{
    const SourceKind *kind = kindOf(chn.stInModule.modId);
    const u32 flags = chn.stInModule.createFlags;
    const bool isBound = flags == DUP_OPS_FLAG_BOUND;
    if (kind && isBound && kind->bind(&chn) != 0) {
        LOG_ERROR("Disp_halBind%s error !", kind->name);
        return -1;
    }
    if (kind && !isBound && kind->set(&chn) != 0) {
        LOG_ERROR("Disp_drvSetChn%s error !", kind->name);
        return -1;
    }
    if (kind && kind->rest) // what is ready there is old
        chn.stInModule.since = hd_gettime_us();
    chn.stInModule.started = 1;
    return 0;
}

i32 dsp::detachSource(DISP_CHN &chn)
{
    DISP_IN_MODULE &source = chn.stInModule;
    const SourceKind *kind = kindOf(source.modId);
    const bool isBound = source.createFlags == DUP_OPS_FLAG_BOUND;
    if (kind && source.started && isBound && kind->unbind(&chn) != 0) {
        LOG_ERROR("Disp_halUnBind%s error !", kind->name);
        return -1;
    }
    if (kind && source.started && !isBound && kind->rest)
        kind->rest(&chn); // if it goes on, nobody sees it
    source.started = 0;
    return 0;
}

i32 Disp_drvRelease(DISP_CHN *chn)
{
    if (!chn) {
        LOG_ERROR("pDispChn error!");
        return -1;
    }
    if (!chn->stInModule.enable)
        return 0;
    if (dsp::detachSource(*chn) != 0)
        return -1;
    const SourceKind *kind = kindOf(chn->stInModule.modId);
    if (kind && kind->put && kind->put(chn) != 0) {
        LOG_ERROR("Disp_drvPut%s error !", kind->name);
        return -1;
    }
    chn->stInModule = {};
    chn->stInModule.modId = SYSTEM_MOD_ID_NULL;
    return 0;
}

DISP_LAST_SOURCE Disp_drvProcLast(DISP_CHN *chn, u32 addr, u32 alg, u32 inModule)
{
    if (!chn) {
        LOG_ERROR("pDispChn error!");
        return DISP_LAST_SOURCE_FAILED;
    }
    DISP_IN_MODULE &source = chn->stInModule;
    if (source.enable && source.modId == inModule && source.addr == addr) {
        source.alg = alg;
        LOG_WARN("vdecDev %d has bind voDev %d voChn %d ", addr, chn->voDev, chn->uiChan);
        return DISP_LAST_SOURCE_KEPT;
    }
    return Disp_drvRelease(chn) == 0 ? DISP_LAST_SOURCE_RELEASED : DISP_LAST_SOURCE_FAILED;
}

DISP_LAST_SOURCE Disp_drvProcLastVdec(DISP_CHN *chn, u32 vdecIdx, u32 alg)
{
    return Disp_drvProcLast(chn, vdecIdx, alg, SYSTEM_MOD_ID_VDEC);
}

i32 Disp_drvGetHandleVdec(DISP_CHN *chn, u32 vdecIdx)
{
    if (!chn || chn->stInModule.enable) {
        LOG_ERROR("prm error !");
        return -1;
    }
    return Disp_drvGetHandle(*chn, vdecIdx, SYSTEM_MOD_ID_VDEC);
}

i32 Disp_drvStopCheckInModuleVdec(DISP_CHN *chn)
{
    if (!hasDecoder(chn))
        return -1;
    if (!chn->stInModule.started)
        return 0;
    if (dsp::clearWindow(*chn) != 0) {
        LOG_ERROR("Disp_halDisableChn error !");
        return -1;
    }
    Disp_drvForgetVdec(chn);
    return dsp::detachSource(*chn);
}

i32 Disp_drvStartCheckInModuleVdec(DISP_CHN *chn)
{
    return hasDecoder(chn) ? showSource(*chn) : -1;
}

i32 Disp_drvSetDisp(u32 voDev, u32 inModule, const DISP_SRC_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pDispRegion error");
        return -1;
    }
    for (u32 i = 0; i < prm->uiCnt; i++) {
        const u32 alg = prm->alg[i] != 0;
        LOG_INFO("inModel %d addr %d voDev %d voChn %d Ai %d voCnt %d ", inModule, prm->addr[i],
                 voDev, prm->voChn[i], alg, Disp_drvGetDevChnMaxCnt(voDev));
        DISP_CHN *chn = Disp_drvGetDevChn(voDev, prm->voChn[i]);
        if (!chn) {
            LOG_ERROR("pDispChn error,voDev:%d,voChn:%d", voDev, prm->voChn[i]);
            return -1;
        }
        std::lock_guard guard(chn->chnMutexHdl);
        if (Disp_drvSetInModule(*chn, prm->addr[i], alg, inModule) != 0) {
            LOG_ERROR("Disp_drvDupInModule error");
            return -1;
        }
        // Of a request with more entries than a device has channels only the first one holds.
        if (prm->uiCnt > DISP_CHN_NUM_MAX || dsp::cropSource(*chn, chn->crop) != 0) {
            LOG_ERROR("Disp_drvSetVideoRegion error !");
            return -1;
        }
        Disp_drvPrintfAllBind(voDev);
    }
    return 0;
}

i32 Disp_drvPrintfAllBind(u32 voDev)
{
    const DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev) {
        LOG_ERROR("error voDev = %d!!", voDev);
        return -1;
    }
    for (u32 i = 0; i < dev->szLayer.chnNum; i++) {
        const DISP_CHN &chn = dev->szLayer.chn[i];
        const SourceKind *kind = chn.stInModule.enable ? kindOf(chn.stInModule.modId) : nullptr;
        if (kind)
            LOG_WARN(kind->listing, voDev, i, chn.stInModule.addr, chn.stInModule.alg);
        else if (chn.uiNoSignal)
            LOG_INFO("No signal !!!");
    }
    return 0;
}
