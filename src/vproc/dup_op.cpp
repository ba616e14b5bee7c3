// What the operations of an out channel do.
#include "vproc/dup_op.h"

#include <algorithm>
#include <iterator>

#include "platform/file.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "vproc/dup_drv.h"
#include "vproc/dup_frame.h"
#include "vproc/dup_hal_chn.h"

LOG_SOURCE("DSP", "dup_drv");

namespace {

/** Whether a channel lends or copies pictures in this way; a refusal is logged. */
bool isUsable(const DUP_CHAN_HANDLE *handle, const SAL_FRAME_BUF *frame, u32 flag)
{
    if (!handle)
        LOG_ERROR("pChanHandle is NULL ptr !!!");
    else if (!frame)
        LOG_ERROR("pBuffer is NULL ptr !!!");
    else if (!(handle->createFlags & flag))
        LOG_ERROR("pChanHandle->createFlags = %d!!!", handle->createFlags);
    else
        return true;
    return false;
}

i32 Dup_opGetBlit(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    if (!isUsable(handle, frame, DUP_OPS_FLAG_QUE))
        return -1;
    i32 result = Dup_halGetOutChnFrame(&handle->pstModPrm->hal, handle->outChn, frame);
    if (result != 0)
        frame->pVideoFrame = nullptr;
    return result;
}

i32 Dup_opPutBlit(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    if (!isUsable(handle, frame, DUP_OPS_FLAG_QUE))
        return -1;
    if (Dup_halPutOutChnFrame(&handle->pstModPrm->hal, handle->outChn, frame) != 0) {
        LOG_ERROR("Put Frame error,uiOutChn = %d", handle->outChn);
        return -1;
    }
    return 0;
}

i32 Dup_opCopyBlit(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    if (!isUsable(handle, frame, DUP_OPS_FLAG_COPY))
        return -1;
    DUP_HAL_MODULE *hal = &handle->pstModPrm->hal;
    SAL_FRAME_BUF source = {};
    if (i32 result = Dup_halGetOutChnFrame(hal, handle->outChn, &source))
        return result;
    i32 copied = HAL_bufQuickCopyNT(&source, frame);
    i32 returned = Dup_halPutOutChnFrame(hal, handle->outChn, &source);
    return copied == 0 && returned == 0 ? 0 : -1;
}

i32 Dup_opBypassBlit(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    if (!isUsable(handle, frame, DUP_OPS_FLAG_BYPASS))
        return -1;
    DUP_MOD_PRM &mod = *handle->pstModPrm;
    CAPT_CHAN_HANDLE *capture = mod.pstCaptHandle;
    if (!capture || !capture->GetBlit) {
        LOG_ERROR("pstCaptHandle is NULL ptr !!!");
        return -1;
    }
    dsp::MutexGuard guard(mod.lock);
    SAL_FRAME_BUF source = {};
    Dup_halFillFrame(&mod.hal, handle->outChn, &source);
    if (capture->GetBlit(capture, &source) != 0)
        return -1;
    i32 copied = HAL_bufQuickCopyNT(&source, frame);
    i32 returned = capture->PutBlit ? capture->PutBlit(capture, &source) : 0;
    return copied == 0 && returned == 0 ? 0 : -1;
}

i32 Dup_opBindBlit(DUP_CHAN_HANDLE *handle, const DUP_BIND_PRM *prm, u32 bind)
{
    if (!handle || !prm) {
        LOG_ERROR("%s", handle ? "pstBindPrm is NULL" : "pChanHandle is NULL ptr !!!");
        return -1;
    }
    if (dsp::isLogged(LOG_LEVEL_INFO)) // it tells who binds
        StackTrace();
    DUP_MOD_PRM &mod = *handle->pstModPrm;
    dsp::MutexGuard guard(mod.lock);
    return bind == 1 ? Dup_halBindChn(&mod.hal, handle->outChn, prm)
                     : Dup_halUnbindChn(&mod.hal, handle->outChn, prm);
}

template <typename Record, i32 (*set)(DUP_HAL_MODULE *, u32, const Record *)>
i32 apply(DUP_HAL_MODULE *hal, u32 ch, const void *data)
{
    return set(hal, ch, static_cast<const Record *>(data));
}

template <u32 isOn>
i32 enable(DUP_HAL_MODULE *hal, u32 ch, const void *)
{
    return Dup_halSetOutChnEnable(hal, ch, isOn);
}

struct Command {
    u32 cmd;
    i32 (*run)(DUP_HAL_MODULE *hal, u32 ch, const void *data);
    const char *failure;
};

constexpr Command commands[] = {
    {DUP_CMD_SET_OUTCHN_RES, apply<DUP_OUT_RES, Dup_halSetOutChnRes>,
     "set OutChnAttr error,status = %d!!!"},
    {DUP_CMD_SET_OUTCHN_ROTATE, apply<u32, Dup_halSetOutChnRotate>,
     "set DUP_CMD_SET_OUTCHN_ROTATE error,status = %d!!!"},
    {DUP_CMD_SET_PHYINCHN_CROP, apply<DUP_CROP_ATTR, Dup_halSetPhyInChnScaleandCrop>,
     "set InChnCrop error,status = %d!!!"},
    {DUP_CMD_SET_OUTCHN_CROP, apply<DUP_CROP_ATTR, Dup_halSetOutChnCrop>,
     "set OutChnCrop error,status = %d!!!"},
    {DUP_CMD_SET_OUTCHN, apply<DUP_OUT_ATTR, Dup_halSetOutChnAttr>,
     "set DUP_CMD_SET_OUTCHN error ,status = %d!!!"},
    {DUP_CMD_SET_OUTCHN_DEPTH, apply<u32, Dup_halSetOutChnDepth>,
     "set DUP_CMD_SET_OUTCHN_DEPTH error,status = %d!!!"},
    {DUP_CMD_SET_OUTCHN_START, enable<1>, "set DUP_CMD_SET_OUTCHN_START error,status = %d!!!"},
    {DUP_CMD_SET_OUTCHN_STOP, enable<0>, "set DUP_CMD_SET_OUTCHN_STOP error,status = %d!!!"},
    {DUP_CMD_SET_OUTEXCHN_CROP, apply<DUP_CROP_ATTR, Dup_halSetOutChnScaleandCrop>,
     "set OutExChnCrop error,status = %d!!!"},
};

/** Older commands, which do nothing any more. */
constexpr u32 idleCommands[] = {0x700000, 0x700002, 0x700003, 0x70010a};

i32 Dup_opSetBlitPrm(DUP_CHAN_HANDLE *handle, const DUP_CMD_PRM *prm)
{
    if (!handle || !prm) {
        LOG_ERROR("%s", handle ? "Cmd Info is NULL !!!" : "ChanHandle is NULL !!!");
        return -1;
    }
    auto command = std::ranges::find(commands, prm->cmd, &Command::cmd);
    if (command == std::end(commands)) {
        if (!std::ranges::count(idleCommands, prm->cmd))
            LOG_ERROR(" cmd error 0x%x!!!", prm->cmd);
        return 0;
    }
    DUP_MOD_PRM &mod = *handle->pstModPrm;
    dsp::MutexGuard guard(mod.lock);
    i32 status = command->run(&mod.hal, handle->outChn, prm->pData);
    if (status != 0)
        LOG_ERROR(command->failure, status);
    return status;
}

i32 Dup_opGetBlitPrm(DUP_CHAN_HANDLE *handle, void *prm, u32)
{
    if (!handle || !prm || !handle->pstModPrm->pstCaptHandle) {
        LOG_ERROR("%s", handle ? "" : "ChanHandle is NULL !!!");
        return -1;
    }
    return 0;
}

} // namespace

const BLIT_OPS dsp::dupBlitOps = {
    .GetBlit = Dup_opGetBlit,
    .PutBlit = Dup_opPutBlit,
    .CopyBlit = Dup_opCopyBlit,
    .BindBlit = Dup_opBindBlit,
    .SetBlitPrm = Dup_opSetBlitPrm,
    .GetBlitPrm = Dup_opGetBlitPrm,
    .BypassBlit = Dup_opBypassBlit,
};
