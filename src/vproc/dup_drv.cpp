// The registry of frame distribution's objects.
#include "vproc/dup_drv.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/heap.h"
#include "platform/log.h"
#include "system/hardware_record.h"
#include "vproc/dup_hal_chn.h"

LOG_SOURCE("DSP", "dup_drv");

namespace {

constexpr u32 chainedChannel = DUP_FIRST_EXTENDED; // feeds the object behind

DUP_MOD_INFO g_stDupModInfo[DUP_MAX_OBJ];

struct ModuleName {
    u32 id;
    const char *name;
};

constexpr ModuleName modules[] = {
    {SYSTEM_MOD_ID_VENC, "SYSTEM_MOD_ID_VENC"},
    {SYSTEM_MOD_ID_JPEG, "SYSTEM_MOD_ID_JPEG"},
    {SYSTEM_MOD_ID_DISP, "SYSTEM_MOD_ID_DISP"},
    {SYSTEM_MOD_ID_DUP, "SYSTEM_MOD_ID_DUP"},
    {SYSTEM_MOD_ID_NULL, "SYSTEM_MOD_ID_NULL"},
    {SYSTEM_MOD_ID_MD, "SYSTEM_MOD_ID_MD"},
    {SYSTEM_MOD_ID_QR, "SYSTEM_MOD_ID_QR"},
    {SYSTEM_MOD_ID_DFR, "SYSTEM_MOD_ID_DFR"},
    {SYSTEM_MOD_ID_FRAME_OUT, "SYSTEM_MOD_ID_FRAME_OUT"},
    {SYSTEM_MOD_ID_OSD, "SYSTEM_MOD_ID_OSD"},
    {SYSTEM_MOD_ID_ZORFLOW, "SYSTEM_MOD_ID_ZORFLOW"},
    {SYSTEM_MOD_ID_EIF, "SYSTEM_MOD_ID_EIF"},
};

/** Begins an object. It has its device's ids, which never come back, so a failure keeps it. */
DUP_MOD_PRM *makeObject(u32 idx, const char *name)
{
    DUP_MOD_INFO &info = g_stDupModInfo[idx];
    info.uiInited = info.useBind = 1;
    if (info.unfinished)
        return info.unfinished;
    auto *mod = dsp::allocRecord<DUP_MOD_PRM>(name);
    if (mod && SAL_mutexCreate(SAL_MUTEX_NORMAL, &mod->lock) != 0) {
        SAL_allocMemFree(mod);
        mod = nullptr;
    }
    if (!mod) {
        LOG_ERROR("Dup Drv Mod %d Malloc Failed !!!", idx);
        return nullptr;
    }
    mod->uiObjIdx = idx;
    return info.unfinished = mod;
}

/** Now consumers find the object. */
void finishObject(u32 idx)
{
    g_stDupModInfo[idx].pstModPrm = std::exchange(g_stDupModInfo[idx].unfinished, nullptr);
}

/** Ends the way of an object's pictures to the one behind it. */
i32 unchain(DUP_MOD_PRM &front)
{
    dsp::MutexGuard guard(front.lock);
    const DUP_BIND_PRM bind = {.bindType = DUP_BIND_OUTPUT};
    if (Dup_halUnbindChn(&front.hal, chainedChannel, &bind) != 0)
        return -1;
    front.outChn[chainedChannel].users = 0;
    front.ChanBeUsedNum--;
    return 0;
}

bool isKnown(u32 idx)
{
    if (idx < DUP_MAX_OBJ)
        return true;
    LOG_ERROR("Dup Drv Create Failed, Dup Idx is %d (MAX:%d)!!!", idx, DUP_MAX_OBJ);
    return false;
}

} // namespace

const DUP_MOD_INFO &dsp::dupObject(u32 idx)
{
    return g_stDupModInfo[idx];
}

i32 Dup_drvCreate(u32 idx, const DUP_CREATE_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("Dup Obj Create Prm Is NULL !!!");
        return -1;
    }
    CAPT_CHAN_HANDLE *capture = prm->pstCaptHandle;
    if (!capture) {
        LOG_ERROR("CaptHnd Is NULL !!!");
        return -1;
    }
    if (prm->width == 0 || prm->height == 0) {
        LOG_ERROR("Dup Obj Create Prm Is Error (%d , %d) !!!", prm->width, prm->height);
        return -1;
    }
    if (!isKnown(idx))
        return -1;
    if (g_stDupModInfo[idx].pstModPrm) // since a start that failed later
        return 0;
    DUP_MOD_PRM *mod = makeObject(idx, "DupCreat");
    if (!mod)
        return -1;

    LOG_INFO("pstCaptChanHandle->module = 0x%x !!!", capture->module);
    LOG_WARN("pstCaptChanHandle->outport: 0x%x !!!", capture->outport);
    DUP_HAL_CREATE_PRM create = {prm->width, prm->height, capture->outport, capture->usbCam};
    if (Dup_halCreateMod(idx, &mod->hal, &create) != 0) {
        LOG_ERROR("Dup Hal Create Failed !!!");
        return -1;
    }
    mod->pstCaptHandle = capture;
    finishObject(idx);
    return 0;
}

i32 Dup_drvCreateAndBind(u32 idx, u32 srcIdx, const DUP_CREATE_PRM *prm)
{
    if (srcIdx >= DUP_MAX_OBJ) {
        LOG_ERROR("src index(%d) out of range. max %d", srcIdx, DUP_MAX_OBJ - 1);
        return -1;
    }
    if (!isKnown(idx))
        return -1;
    if (g_stDupModInfo[idx].pstModPrm)
        return 0;
    const DUP_MOD_INFO &source = g_stDupModInfo[srcIdx];
    if (!source.uiInited || !source.useBind || !source.pstModPrm) {
        LOG_ERROR("src must init first. src index %d, uiInited %d, useBind %d", srcIdx,
                  source.uiInited, source.useBind);
        return -1;
    }
    DUP_MOD_PRM *mod = makeObject(idx, "Dup");
    if (!mod)
        return -1;

    u32 rotation = Cpld_getViRotate(idx / dsp::objectsPerCamera());
    DUP_HAL_REAR_PRM create = {prm->width, prm->height, rotation};
    if (rotation & 1)
        std::swap(create.width, create.height);
    DUP_MOD_PRM &front = *source.pstModPrm;
    if (Dup_halCreateModAndBind(idx, &mod->hal, &front.hal, chainedChannel, &create) != 0) {
        LOG_ERROR("Dup Hal Create Failed !!!");
        return -1;
    }
    mod->source = &front;
    finishObject(idx);
    front.outChn[chainedChannel] = {SYSTEM_MOD_ID_DUP, 1};
    front.ChanBeUsedNum++;
    return 0;
}

i32 Dup_drvDelete(u32 idx)
{
    if (idx >= DUP_MAX_OBJ) {
        LOG_ERROR("uiIdx = %d!!!", idx);
        return -1;
    }
    DUP_MOD_PRM *mod = g_stDupModInfo[idx].pstModPrm;
    if (!mod) {
        LOG_ERROR("!!!");
        return -1;
    }
    if (mod->ChanBeUsedNum > 0) {
        LOG_ERROR("Dup Obj %d has %d channels in use !!!", idx, mod->ChanBeUsedNum);
        return -1;
    }
    if (mod->source && unchain(*mod->source) != 0)
        return -1;
    g_stDupModInfo[idx].pstModPrm = nullptr;
    Dup_halDeleteMod(&mod->hal);
    SAL_mutexDelete(mod->lock);
    SAL_allocMemFree(mod);
    return 0;
}

const char *Dup_drvModIDTostring(u32 modId)
{
    auto module = std::ranges::find(modules, modId, &ModuleName::id);
    return module == std::end(modules) ? "unknow modId" : module->name;
}

i32 Dup_drvStatusInfo()
{
    for (u32 idx = 0; idx < DUP_MAX_OBJ; idx++) {
        const DUP_MOD_PRM *mod = g_stDupModInfo[idx].pstModPrm;
        if (!mod)
            continue;
        LOG_TABLE("\n");
        LOG_TABLE("============ dsp dup info =======================\n");
        LOG_TABLE("------------ module param -----------------------\n");
        LOG_TABLE("| MaxChnNum | ChanBeUsedNum |\n");
        LOG_TABLE("|%11d|%15d|\n", DUP_MAX_CHN, mod->ChanBeUsedNum);
        Dup_halStatusInfo(&mod->hal, idx);
        LOG_TABLE("| chn | NextModId |NextModName|\n");
        for (u32 ch = 0; ch < DUP_MAX_CHN; ch++) {
            u32 modId = mod->outChn[ch].NextModId;
            LOG_TABLE("|%6d|%6d|%s|\n", dsp::channelLabel(ch), modId, Dup_drvModIDTostring(modId));
        }
    }
    return 0;
}
