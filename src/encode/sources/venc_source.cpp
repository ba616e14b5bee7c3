// Connects encoder channels with the frame distribution and with their camera's route.
#include "encode/sources/venc_source.h"

#include "capture/capt_geometry.h"
#include "encode/text/osd_refresh.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/stream_pools.h"
#include "vproc/eif_drv.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

VENC_ROUTE &routeOf(const VENC_CHN &chn)
{
    return gstVencDrvCtrl.routes[chn.DevChan];
}

/** The channel in the frame distribution of the camera that the stream shows. */
DUP_CHAN_HANDLE *&dupHandleOf(VENC_CHN &chn)
{
    return chn.dupHandles[chn.isInfrared];
}

u32 boundPathType(const VENC_CHN &chn, const VIDEO_MATRIX_INFO &source)
{
    const VENC_CHN_PRM &size = chn.prm;
    if (dsp::visibleUsesReferencePath() && chn.DevChan == 0 && size.width == 1920 &&
        size.height == 1080)
        return DUP_CHN_3DNR_PATH;
    if (dsp::isTurnedUpright(source) && size.width == 1280 && size.height == 720)
        return DUP_CHN_EXTENDED_PATH;
    if (dsp::hasUsbCamera() && chn.DevChan == VENC_USB_DEV)
        return DUP_CHN_EXTENDED_PATH;
    return DUP_CHN_PHYSICAL_PATH;
}

/** Opens the channel's way into the frame distribution for pictures of the camera's size. */
i32 openPulled(VENC_CHN &chn, u32 flags, u32 pathType, const VIDEO_MATRIX_INFO &source)
{
    DUP_CHAN_HANDLE *&handle = dupHandleOf(chn);
    if (!handle) {
        DUP_ASK_PRM ask = {SYSTEM_MOD_ID_VENC, flags, pathType};
        if (i32 result = DUP_askCreateChan(chn.DevChan, &handle, &ask)) {
            LOG_ERROR("DUP_askCreateChan failed, ret 0x%x ", result);
            return -1;
        }
        LOG_INFO("Dup Ask Created Chn, DataRecvMode %s !!!",
                 flags == DUP_OPS_FLAG_QUE ? "DUP_OPS_FLAG_QUE" : "DUP_OPS_FLAG_COPY");
    }
    if (Venc_drvSetEncCrop(&chn, &chn.prm, 0, 1) != 0) {
        LOG_ERROR("Venc_drvSetEncCrop err !!!");
        return -1;
    }
    const auto [width, height] = dsp::deliveredSize(source);
    DUP_OUT_RES size = {width, height};
    DUP_CMD_PRM command = {DUP_CMD_SET_OUTCHN_RES, &size};
    if (handle->SetBlitPrm(handle, &command) != 0) {
        LOG_ERROR("dup set param error !");
        return -1;
    }
    return 0;
}

i32 openCopied(VENC_CHN &chn)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    u32 pathType = dsp::isTurnedUpright(source) ? DUP_CHN_EXTENDED_PATH : DUP_CHN_PHYSICAL_PATH;
    return openPulled(chn, DUP_OPS_FLAG_COPY, pathType, source);
}

} // namespace

u32 dsp::liveDataMode(VENC_CHN &chn)
{
    if (chn.DevChan == 0 && dsp::routesStreams())
        return VENC_MODE_ROUTE;
    return Venc_drvIsNeedCropFromSrc(&chn) == 0 ? VENC_MODE_COPY : VENC_MODE_BIND;
}

void dsp::returnDupChannels(VENC_CHN &chn)
{
    MutexGuard guard(gstVencDrvCtrl.tableLock); // overlays ask for the path behind a channel
    DUP_CHAN_HANDLE *&own = chn.dupHandles[0];
    if (own && own != routeOf(chn).dupHandle && DUP_askDeleteChan(own) == 0)
        own = nullptr;
}

i32 Venc_drvGetDataSource(VENC_CHN *chn)
{
    if (!dsp::areGiven({chn}))
        return -1;
    u32 mode = chn->DataRecvMode;
    LOG_INFO("Venc Dev %d Chn %d Data Src %d !!!", chn->DevChan, chn->SubChan, mode);
    switch (mode) {
    case VENC_MODE_ROUTE:
        if (!dsp::usesLatestFrames() && Venc_drvSwitchQueStatus(chn, &routeOf(*chn)) != 0) {
            LOG_ERROR("Venc_drvSwitchBindStatus err !!!");
            return -1;
        }
        if (Venc_drvAddToSrcRoute(chn, &routeOf(*chn)) != 0) {
            LOG_ERROR("Venc_drvAddToSrcRoute err !!!");
            return -1;
        }
        return 0;
    case VENC_MODE_BIND:
    case VENC_MODE_COPY:
        if ((mode == VENC_MODE_BIND ? Venc_drvSwitchBindStatus(chn, 1) : openCopied(*chn)) != 0) {
            LOG_ERROR("Venc_drvSwitchBindStatus err !!!");
            return -1;
        }
        return 0;
    default:
        LOG_INFO("Venc Chn Recv Mode is %x !!!", mode);
        return 0;
    }
}

i32 Venc_drvPutDataSource(VENC_CHN *chn)
{
    if (!dsp::areGiven({chn}))
        return -1;
    u32 mode = chn->DataRecvMode;
    switch (mode) {
    case VENC_MODE_ROUTE:
        if (Venc_drvDelToSrcRoute(chn->SubChan, &chn->slot, &routeOf(*chn)) != 0) {
            LOG_ERROR("Venc_drvAddToSrcRoute err !!!");
            return -1;
        }
        return 0;
    case VENC_MODE_BIND:
        if (Venc_drvSwitchBindStatus(chn, 0) != 0) {
            LOG_ERROR("Venc_drvSwitchBindStatus err !!!");
            return -1;
        }
        return 0;
    default:
        LOG_INFO("Venc Chn Recv Mode is %x !!!", mode);
        return 0;
    }
}

i32 Venc_drvStartRecvStream(VENC_CHN *chn)
{
    if (!dsp::areGiven({chn}))
        return -1;
    if (chn->isReceiving()) {
        LOG_WARN("Tsk is started !!!");
        return 0;
    }
    if (!chn->IsTaskRun()) {
        LOG_WARN("Tsk is not running!!!");
        return -1;
    }
    dsp::refreshFirstText(*chn);
    if (Venc_halStartChn(chn->slot) != 0) {
        LOG_ERROR("VencHal_drvStart err !!!");
        return -1;
    }
    LOG_WARN("Dev %d Chan %d task wake up !", chn->DevChan, chn->SubChan);
    chn->thread.wake();
    return 0;
}

i32 Venc_drvStopRecvStream(VENC_CHN *chn)
{
    if (!dsp::areGiven({chn}))
        return -1;
    if (!chn->isReceiving()) {
        LOG_WARN("Tsk is waiting or not running!!!");
        return 0;
    }
    chn->thread.park();
    if (Venc_halStopChn(chn->slot) != 0) {
        LOG_ERROR("VencHal_drvStop err");
        chn->thread.wake();
        return -1;
    }
    LOG_WARN("Dev %d Chan %d task sleep !", chn->DevChan, chn->SubChan);
    return 0;
}

i32 Venc_drvSwitchBindStatus(VENC_CHN *chn, u32 bind)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source) || !dsp::areGiven({chn}))
        return -1;
    DUP_CHAN_HANDLE *&handle = dupHandleOf(*chn);
    LOG_INFO("dupOutChnHandle %p %d %d %d", static_cast<void *>(handle), chn->DevChan, chn->SubChan,
             chn->isInfrared.load());
    if (!handle) {
        DUP_ASK_PRM ask = {SYSTEM_MOD_ID_VENC, DUP_OPS_FLAG_BOUND, boundPathType(*chn, source)};
        LOG_WARN("DUP_askCreateChan chan %d path_type %d!!!", chn->DevChan, ask.pathType);
        if (DUP_askCreateChan(chn->DevChan, &handle, &ask) != 0)
            return -1;
    }

    LOG_INFO("create rotate %d,width %d,height %d!!!", source.rotation, chn->prm.width,
             chn->prm.height);
    if (Venc_drvSetEncCrop(chn, &chn->prm, 0, 1) != 0) {
        LOG_ERROR("Venc_drvSetEncCrop err !!!");
        return -1;
    }
    u32 inPort;
    if (Venc_halGetChan(chn->slot, &inPort) != 0) {
        LOG_ERROR("Get Hal Chan err ,chan %d !!!", chn->slot);
        return -1;
    }
    DUP_BIND_PRM prm = {.modId = SYSTEM_MOD_ID_VENC, .chnIdx = inPort, .bindType = DUP_BIND_OUTPUT};
    if (handle->BindBlit(handle, &prm, bind) != 0) {
        LOG_ERROR("Bind Hal Chan err !!!");
        return -1;
    }
    return 0;
}

i32 Venc_drvSwitchQueStatus(VENC_CHN *chn, VENC_ROUTE *route)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    dsp::MutexGuard guard(route->lock);
    if (route->dupHandle) {
        dupHandleOf(*chn) = route->dupHandle;
        return 0;
    }
    u32 pathType = dsp::bindsCapture()            ? DUP_CHN_3DNR_PATH
                   : dsp::isTurnedUpright(source) ? DUP_CHN_EXTENDED_PATH
                                                  : DUP_CHN_PHYSICAL_PATH;
    if (openPulled(*chn, DUP_OPS_FLAG_QUE, pathType, source) != 0)
        return -1;
    route->dupHandle = dupHandleOf(*chn);
    if (Eif_drvVencSetDupHandle(route->dupHandle) != 0)
        LOG_ERROR("Eif_drvVencSetDupHandle failed.");
    return 0;
}

// The two streams must not share an out channel of the infrared camera: when one stopped, the
// other would stand still.
i32 Venc_drvSwitchVisrc(VENC_CHN *dst, VENC_CHN *src, u32 ir)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source) || !dsp::areGiven({dst, src}))
        return -1;
    if (!ir) {
        dst->DataRecvMode = dsp::liveDataMode(*dst);
        return 0;
    }
    DUP_CHAN_HANDLE *&handle = dst->dupHandles[1];
    DUP_ASK_PRM ask = {SYSTEM_MOD_ID_VENC, DUP_OPS_FLAG_BOUND,
                       dsp::isTurnedUpright(source) ? u32(DUP_CHN_EXTENDED_PATH) : 0};
    if (!handle && DUP_askCreateChan(src->DevChan, &handle, &ask) != 0) {
        LOG_ERROR("DUP_askCreateChan failed !!!");
        return -1;
    }
    dst->DataRecvMode = VENC_MODE_BIND;
    return 0;
}

i32 Venc_drvSetSwitchViSrcPrm(VENC_CHN *chn, u32 ir)
{
    if (!chn) {
        LOG_ERROR("input param is NULL!");
        return -1;
    }
    chn->isInfrared = ir;
    return 0;
}
