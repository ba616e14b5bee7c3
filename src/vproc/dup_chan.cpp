// The out channels of frame distribution as their consumers use them.
#include "vproc/dup_chan.h"

#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "vproc/dup_device.h"
#include "vproc/dup_drv.h"
#include "vproc/dup_hal_chn.h"
#include "vproc/dup_op.h"

LOG_SOURCE("DSP", "dup_drv");

namespace {

constexpr u32 cameraCount = 3;
constexpr u32 mdChannel = 3;
constexpr u32 unusedChannel = 4;

/** The number of the object that gives a module its pictures; it may be one that does not exist. */
i32 DUP_getDrvModChn(u32 idx, u32 modId, u32 *object)
{
    if (idx >= cameraCount) {
        LOG_ERROR("uiIdx(%d) out of range.", idx);
        return -1;
    }
    if (modId == 0) {
        LOG_ERROR("moudle id(%d) invalid.", modId);
        return -1;
    }
    bool takesCapturedPicture = modId == SYSTEM_MOD_ID_CAPT || modId == SYSTEM_MOD_ID_MD;
    u32 objects = dsp::objectsPerCamera();
    *object = idx * objects + (takesCapturedPicture ? 0 : objects - 1);
    return 0;
}

DUP_MOD_PRM *findObject(u32 idx, u32 object)
{
    if (object >= DUP_MAX_OBJ) {
        LOG_ERROR("Dup get drv mod chan error. modChn %d out of range.", object);
        return nullptr;
    }
    const DUP_MOD_INFO &info = dsp::dupObject(object);
    if (!info.uiInited)
        LOG_ERROR("pstModInfo->uiInited failed!!! uiIdx:%d-%d", idx, object);
    else if (!info.pstModPrm)
        LOG_ERROR("pstModInfo->pstModPrm is NULL!!!");
    return info.pstModPrm;
}

/** Where the search for a free channel begins. */
u32 firstChannel(const DUP_MOD_PRM &mod, u32 pathType)
{
    bool isRear = !mod.pstCaptHandle;
    switch (pathType) {
    case DUP_CHN_PHYSICAL_PATH:
        return isRear ? 0 : 1;
    case DUP_CHN_EXTENDED_PATH:
        return DUP_FIRST_EXTENDED;
    case DUP_CHN_3DNR_PATH:
        return 0;
    case DUP_CHN_MD_PATH:
        return mdChannel;
    }
    return 1;
}

/** Takes a channel of the wanted kind; DUP_MAX_CHN when none is free. */
u32 DUP_getIdleOutChn(DUP_MOD_PRM &mod, u32 pathType)
{
    dsp::MutexGuard guard(mod.lock);
    auto isUsed = [&](u32 ch) { return mod.outChn[ch].users > 0; };
    bool feedsRearObject = mod.pstCaptHandle && dsp::bindsCapture();
    u32 ch = firstChannel(mod, pathType);
    if (pathType == DUP_CHN_MD_PATH) {
        if (isUsed(ch))
            LOG_ERROR("idx %d is already used", ch); // and shared
    } else if (pathType == DUP_CHN_3DNR_PATH && feedsRearObject) {
        if (isUsed(ch)) {
            LOG_ERROR("DUP_CHN_3DNR_PATH already used.");
            ch = DUP_MAX_CHN;
        }
    } else {
        while (ch < DUP_MAX_CHN && (ch == mdChannel || ch == unusedChannel || isUsed(ch)))
            ch++;
    }
    if (ch == DUP_MAX_CHN) {
        LOG_ERROR("!!!Dup can not get idle outChn ");
        return ch;
    }
    if (mod.outChn[ch].users++ == 0)
        mod.ChanBeUsedNum++;
    return ch;
}

/** The caller holds the object's lock. */
void DUP_putIdleOutChn(DUP_MOD_PRM &mod, u32 ch)
{
    if (--mod.outChn[ch].users == 0)
        mod.ChanBeUsedNum--;
}

/** Lets the capture unit lend its pictures, one at a time. */
void DUP_setCaptPullOut(const DUP_MOD_PRM &mod)
{
    constexpr u32 depth = 1;
    CAPT_CHAN_HANDLE *capture = mod.pstCaptHandle;
    CAPT_BLIT_PRM prm = {CAPT_BLIT_SET_DEPTH, &depth};
    if (!capture)
        LOG_ERROR("pstCaptHandle null");
    else if (!capture->SetBlitPrm)
        LOG_ERROR("capt not support get frame");
    else
        capture->SetBlitPrm(capture, &prm);
}

/** Whether a call has its handle and its data; a refusal is logged. */
bool areGiven(const void *data, const char *noData, const DUP_CHAN_HANDLE *handle,
              const char *noHandle)
{
    if (data && handle)
        return true;
    LOG_ERROR("%s", data ? noHandle : noData);
    return false;
}

} // namespace

i32 DUP_askCreateChan(u32 idx, DUP_CHAN_HANDLE **pDupChanHandle, const DUP_ASK_PRM *pstDupAskPrm)
{
    if (!pDupChanHandle) {
        LOG_ERROR("pDupChanHandle is NULL !!!");
        return -1;
    }
    if (!pstDupAskPrm) {
        LOG_ERROR("pstDupAskPrm error !!!");
        return -1;
    }
    if (idx >= DUP_MAX_OBJ) {
        LOG_ERROR("!!!Input Dup idx(%u) error ", idx);
        return -1;
    }
    u32 object;
    if (DUP_getDrvModChn(idx, pstDupAskPrm->modId, &object) != 0) {
        LOG_ERROR("Dup get drv mod chan error.");
        return -1;
    }
    DUP_MOD_PRM *mod = findObject(idx, object);
    if (!mod)
        return -1;
    u32 ch = DUP_getIdleOutChn(*mod, pstDupAskPrm->pathType);
    if (ch == DUP_MAX_CHN)
        return -1;

    auto *handle = dsp::allocRecord<DUP_CHAN_HANDLE>("DupAsk");
    if (!handle) {
        LOG_ERROR("Ask Dup Chn Failed !!!");
        dsp::MutexGuard guard(mod->lock);
        DUP_putIdleOutChn(*mod, ch);
        return -1;
    }
    *handle = {dsp::dupBlitOps, ch, mod, pstDupAskPrm->createFlags};
    mod->outChn[ch].NextModId = pstDupAskPrm->modId;
    if (handle->createFlags == DUP_OPS_FLAG_BYPASS)
        DUP_setCaptPullOut(*mod);
    Dup_halResetOutChnAttr(&mod->hal, ch, dsp::ddrOfObject(object));
    *pDupChanHandle = handle;
    LOG_INFO("dup create mod %d-%d chn %d", idx, object, ch);
    if (dsp::isLogged(LOG_LEVEL_INFO)) // it tells who asks
        StackTrace();
    return 0;
}

i32 DUP_askDeleteChan(DUP_CHAN_HANDLE *handle)
{
    if (!handle) {
        LOG_ERROR("pDupHandle is null");
        return -1;
    }
    u32 ch = handle->outChn;
    DUP_MOD_PRM *mod = handle->pstModPrm;
    if (!mod || ch >= DUP_MAX_CHN) {
        LOG_ERROR("DupChnHandle info error ");
        return -1;
    }
    LOG_INFO("DupChnHandle delete %d!!!", ch);
    {
        dsp::MutexGuard guard(mod->lock);
        bool isLastUser = mod->outChn[ch].users == 1;
        if (isLastUser && handle->createFlags != DUP_OPS_FLAG_BOUND) {
            if (i32 status = Dup_halStopChn(&mod->hal, ch)) {
                LOG_ERROR("status = %d!!!", status);
                return -1;
            }
        }
        DUP_putIdleOutChn(*mod, ch);
    }
    SAL_allocMemFree(handle);
    LOG_INFO("dup del mod %d chn %d", mod->uiObjIdx, ch);
    return 0;
}

i32 DUP_askChanGetFrame(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *pFrameBuf)
{
    if (!areGiven(pFrameBuf, "pFrameBuf is NULL error!!!", handle, "DUP handle error !"))
        return -1;
    if (i32 result = handle->GetBlit(handle, pFrameBuf))
        return result;
    pFrameBuf->bufLen = 0; // that of the last picture may be another one
    return HAL_frameBuffToSalBuff(pFrameBuf, pFrameBuf);
}

i32 DUP_askChanPutFrame(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *pFrameBuf)
{
    if (!areGiven(pFrameBuf, "pFrameBuf error!!!", handle, "handle error !"))
        return -1;
    if (handle->PutBlit(handle, pFrameBuf) != 0) {
        LOG_ERROR("0x%X OpDupPutBlit error ", handle->createFlags);
        return -1;
    }
    return 0;
}

i32 DUP_askChanCopyFrame(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *pstSal_buff)
{
    if (!areGiven(pstSal_buff, "pstSal_buff error!!!", handle, "handle error !"))
        return -1;
    i32 result = handle->CopyBlit(handle, pstSal_buff);
    if (result < 0)
        LOG_ERROR("0x%X OpDupCopyBlit error ", handle->createFlags);
    return result;
}

i32 DUP_askChanSetParam(DUP_CHAN_HANDLE *handle, const DUP_CMD_PRM *pstDupPrm)
{
    if (!areGiven(pstDupPrm, "pstDupPrm is NULL!!!", handle, "handle is NULL!!!"))
        return -1;
    if (handle->SetBlitPrm(handle, pstDupPrm) != 0) {
        LOG_ERROR("0x%X OpDupSetBlitPrm error ", handle->createFlags);
        return -1;
    }
    return 0;
}

i32 DUP_askChanGetParam(DUP_CHAN_HANDLE *handle, void *pPrm, u32 arg)
{
    if (!areGiven(pPrm, "!!!", handle, "!!!"))
        return -1;
    if (handle->GetBlitPrm(handle, pPrm, arg) != 0) {
        LOG_ERROR("0x%X OpDupGetBlitPrm error ", handle->createFlags);
        return -1;
    }
    return 0;
}

i32 Dup_drvGetVprocPath(const DUP_CHAN_HANDLE *handle, u32 *path)
{
    if (!handle) {
        LOG_ERROR("Chn Handle has no Obj !!!");
        return -1;
    }
    *path = Dup_halGetVprocPath(&handle->pstModPrm->hal, handle->outChn);
    return 0;
}

void dsp::dropChannel(DUP_CHAN_HANDLE *handle)
{
    if (DUP_askDeleteChan(handle) == 0)
        return;
    {
        MutexGuard guard(handle->pstModPrm->lock);
        DUP_putIdleOutChn(*handle->pstModPrm, handle->outChn);
    }
    SAL_allocMemFree(handle);
}

i32 dsp::askForOne(decltype(DUP_askChanGetFrame) *ask, DUP_CHAN_HANDLE *handle,
                   SAL_FRAME_BUF *frame)
{
    constexpr u32 mostWaits = 10; // at night a camera can give one picture a second
    i32 result = DUP_NOTHING_YET;
    for (u32 i = 0; i < mostWaits && result == DUP_NOTHING_YET; i++)
        result = ask(handle, frame);
    return result;
}
