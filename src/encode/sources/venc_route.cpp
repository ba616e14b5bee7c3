// The routes and their feeders.
#include "encode/sources/venc_route.h"

#include "capture/capt_geometry.h"
#include "encode/venc_drv.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "system/capabilities.h"
#include "vproc/eif_drv.h"
#include "vproc/frame_rate.h"
#include "vproc/frameout_drv.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

constexpr u32 pollMs = 3;

/** Hands one picture to the streams: the first camera's are scaled on the way. */
void send(VENC_ROUTE &route, const SAL_FRAME_BUF &frame)
{
    if (!route.isSecondary) {
        Venc_drvSendRouteFrame(&route, &frame);
        return;
    }
    for (u32 sub = 0; sub < DSP_STREAM_CNT; sub++) {
        VENC_CHN *chn = route.channels[sub];
        i32 result = chn ? Venc_halSendFrame(chn->slot, &frame) : 0;
        if (result != 0)
            LOG_ERROR("Venc_halInsertPic %d %d!!", result, route.mask.load());
    }
}

/** A producer of which the newest picture is taken. */
struct LatestPictures {
    i32 (*get)(u32 chan, LATEST_FRAME_REF *ref);
    i32 (*put)(u32 chan, const LATEST_FRAME_REF *ref);
    const char *putFailure;
    bool areRepeated = false; // each one comes until there is a newer one
};

constexpr LatestPictures livePictures = {FrameOut_drvGetFrame, FrameOut_drvPutFrame,
                                         "FrameOut_drvPutFrame FAILED !", true};
constexpr LatestPictures fusedPictures = {Eif_drvGetFrame, Eif_drvPutFrame,
                                          "Eif Put Frame Failed !!!"};

/** Sends the newest picture unless it has been sent already; `lastSent` is the time of that one. */
bool sendLatest(VENC_ROUTE &route, const LatestPictures &pictures, u32 chan, u64 &lastSent)
{
    LATEST_FRAME_REF ref = {};
    if (pictures.get(chan, &ref) != 0)
        return false;
    const u64 time = ref.frame->pts;
    bool isNew = !pictures.areRepeated || time != lastSent;
    if (isNew) {
        send(route, *ref.frame);
        lastSent = time;
    }
    if (pictures.put(chan, &ref) != 0)
        LOG_ERROR("%s", pictures.putFailure);
    return isNew;
}

/** Waits for the next picture of the frame distribution, which gives each one once. */
bool sendNext(VENC_ROUTE &route)
{
    SAL_FRAME_BUF frame = {};
    if (i32 result = DUP_askChanGetFrame(route.dupHandle, &frame)) {
        if (result < 0)
            LOG_ERROR("Venc_drvCopyDupFrame FAILED !");
        return false;
    }
    send(route, frame);
    if (DUP_askChanPutFrame(route.dupHandle, &frame) != 0)
        LOG_ERROR("Venc_drvCopyDupFrame FAILED !");
    return true;
}

void *Venc_drvSendDataThrMain(void *arg)
{
    auto &route = *static_cast<VENC_ROUTE *>(arg);
    LOG_WARN("Venc Drv Send Data Thr Created.");
    ENTER_THREAD("Venc_drvSendDataThrMain");

    bool hasLatestFrames = dsp::usesLatestFrames();
    u64 lastSent = 0;
    dsp::FrameRate rate;
    while (route.thread.turn(route.mask ? pollMs : SAL_WAIT_FOREVER)) {
        if (auto fps = rate.due(gstVencDrvCtrl.FpsTime))
            LOG_INFO("Video Frame Send Route Fps :[%d] !!!", *fps);
        bool isSent;
        if (!route.isSecondary && dsp::isFusing())
            isSent = sendLatest(route, fusedPictures, 0, lastSent);
        else if (hasLatestFrames)
            isSent = sendLatest(route, livePictures, route.isSecondary, lastSent);
        else
            isSent = sendNext(route);
        if (isSent)
            rate.count();
    }
    return nullptr;
}

} // namespace

i32 Venc_drvInitDataSource(VENC_CHN *chn, VENC_ROUTE *route)
{
    if (!chn || !route) {
        LOG_ERROR("Venc_drvInitDataSource input Is NULL !!!");
        return -1;
    }
    dsp::MutexGuard guard(route->lock); // two streams may be the first at once
    if (route->isCreated) {
        LOG_INFO("Data Src Has Been Created !!!");
        return 0;
    }
    route->isSecondary = chn->DevChan != 0;
    if (!route->isSecondary) {
        VIDEO_MATRIX_INFO source;
        if (!dsp::readSource(source))
            return -1;
        if (Venc_halInitVideoProc(&route->proc, source.width, source.height) != 0) {
            LOG_ERROR("Venc Init Video Proc Failed !!!");
            return -1;
        }
    }
    if (route->thread.start(Venc_drvSendDataThrMain, route) != 0)
        return -1;
    route->isCreated = 1;
    return 0;
}

i32 Venc_drvAddToSrcRoute(VENC_CHN *chn, VENC_ROUTE *route)
{
    if (!chn || !route)
        return -1;
    if (Venc_drvInitDataSource(chn, route) != 0) {
        LOG_ERROR("Venc Init Data Source Failed !!!");
        return -1;
    }
    if (!route->isSecondary) {
        u32 inPort;
        if (Venc_halGetChan(chn->slot, &inPort) != 0) {
            LOG_ERROR("Get Hal Chan err ,chan %d !!!", chn->slot);
            return -1;
        }
        if (i32 result = Venc_drvSetEncScalingAndCrop(route, chn)) {
            LOG_ERROR("Venc_drvSetEncScalingAndCrop error !status: %d", result);
            return -1;
        }
        if (Venc_halBindProc(route->proc.outPaths[chn->SubChan], inPort, 1) != 0) {
            LOG_ERROR("Frame out Bind Failed !!!");
            return -1;
        }
    }
    route->channels[chn->SubChan] = chn;
    route->mask |= 1 << chn->SubChan;
    route->thread.wake();
    return 0;
}

i32 Venc_drvDelToSrcRoute(u32 sub, const u32 *slot, VENC_ROUTE *route)
{
    if (!route->isSecondary) {
        u32 inPort;
        if (Venc_halGetChan(*slot, &inPort) != 0) {
            LOG_ERROR("Get Hal Chan err ,chan %d !!!", *slot);
            return -1;
        }
        if (Venc_halBindProc(route->proc.outPaths[sub], inPort, 0) != 0) {
            LOG_ERROR("Frame out unBind Failed !!!");
            return -1;
        }
    }
    route->mask &= ~(1 << sub);
    route->channels[sub] = nullptr;
    return 0;
}

i32 Venc_drvSendRouteFrame(VENC_ROUTE *route, const SAL_FRAME_BUF *frame)
{
    if (!frame) {
        LOG_ERROR("Input Data Info Is NULL !!!");
        return -1;
    }
    if (!route) {
        LOG_ERROR("Venc Src Data Route Info Is NULL !!!");
        return -1;
    }
    if (Venc_halSendDataToProc(route->proc.ctrlPath, frame) != 0) {
        LOG_ERROR("Frame Out Send frame To Proc Failed, uiChnPath %x ,DataInfo, width %d height "
                  "%d!!!",
                  route->proc.ctrlPath, frame->width, frame->height);
        return -1;
    }
    return 0;
}
