// Takes pictures from where a board has them: the newest one of a camera or of image fusion, or the
// next one of a channel of frame distribution.
#include "encode/snapshot/jpeg_frame.h"

#include "capture/capt_geometry.h"
#include "display/disp_eif_drv.h"
#include "platform/cleanup.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/text.h"
#include "system/board_set.h"
#include "system/capabilities.h"
#include "system/init_para.h"
#include "vproc/eif_drv.h"
#include "vproc/frameout_drv.h"

LOG_SOURCE("DSP_FRAME_OUT", "jpeg_drv");

namespace {

constexpr dsp::BoardSet smallBoards = {123, 124}; // all of a snapshot is 432 x 768 at most
constexpr u32 fusionConsumer = 4;
constexpr u32 usbCamera = 2;

i32 scale(const SAL_FRAME_BUF &picture, const JPEG_DEV_INFO &device)
{
    SAL_FRAME_BUF source = {};
    if (i32 status = HAL_frameBuffToSalBuff(&picture, &source)) {
        LOG_ERROR("HAL_frameBuffToSalBuff err, status %d", status);
        return -1;
    }
    SAL_FRAME_BUF &frame = gstJpegDrvCtrl.frame;
    dsp::layOutNv12(frame, device.width, device.height, device.width);
    if (HAL_bufQuickCopy(&source, &frame) != 0) {
        LOG_ERROR("Wl copy error ");
        return -1;
    }
    return 0;
}

/** Takes the newest picture, which stays its producer's. */
i32 scaleLatest(JPEG_DEV_INFO &device)
{
    bool isFused = BoardTypeParse_EifIsSupport() && gDispEifInfo.started;
    LATEST_FRAME_REF ref;
    i32 result =
        isFused ? Eif_drvGetFrame(fusionConsumer, &ref) : FrameOut_drvGetFrame(device.dev, &ref);
    if (result != 0) {
        LOG_DEBUG(isFused ? "Eif_drvGetFrame err.ret: %d" : "FrameOut_drvGetFrame err.ret: %d",
                  result);
        return JPEG_NOTHING_NEW;
    }
    u64 number = ref.frame->frameCount;
    if (!isFused && number == device.lastFrame) // fusion gives each picture only once
        return JPEG_NOTHING_NEW;
    if (scale(*ref.frame, device) != 0)
        return -1;
    if (!ref.info->valid)
        return JPEG_NOTHING_NEW; // it took so long that the pixels may be another picture's
    device.lastFrame = number;
    return 0;
}

/** The size in which frame distribution lends its pictures to a device. */
DUP_OUT_RES lentSize(u32 dev)
{
    if (smallBoards.contains(SystemPrm_getDevBoardType()))
        return {432, 768};
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source, dev == usbCamera ? CAPT_DEV_USB : CAPT_DEV_VISIBLE))
        return {};
    const auto [width, height] = dsp::deliveredSize(source);
    return {width, height};
}

i32 openDup(JPEG_DEV_INFO &device)
{
    if (device.dupHandle)
        return 0;
    DUP_ASK_PRM ask = {SYSTEM_MOD_ID_JPEG, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
    if (smallBoards.contains(SystemPrm_getDevBoardType()))
        ask.pathType = 0;
    DUP_CHAN_HANDLE *handle = nullptr;
    if (i32 result = DUP_askCreateChan(device.dev, &handle, &ask)) {
        LOG_WARN("DUP_askCreateChan failed. ret: %d", result);
        return -1;
    }
    DUP_OUT_RES size = lentSize(device.dev);
    DUP_CMD_PRM command = {DUP_CMD_SET_OUTCHN_RES, &size};
    if (DUP_askChanSetParam(handle, &command) != 0) {
        LOG_ERROR("OpDupSetBlitPrm error!!!");
        DUP_askDeleteChan(handle);
        return -1;
    }
    return Jpeg_drvGetDupHandle(device.dev, handle);
}

} // namespace

JPEG_SIZE dsp::largestSnapshot()
{
    if (smallBoards.contains(SystemPrm_getDevBoardType()))
        return {432, 768};
    CAPT_RECT_SIZE camera;
    Capt_drvGetMaxRectInfo(&camera);
    return {camera.width, camera.height};
}

i32 Jpeg_drvInitFrame()
{
    SAL_FRAME_BUF &frame = gstJpegDrvCtrl.frame;
    if (frame.pVideoFrame)
        return 0;
    LOG_INFO("get jpg hdal mem !");
    JPEG_SIZE size = dsp::largestSnapshot();
    frame.width = size.width;
    frame.height = size.height;
    dsp::copyText(frame.name, "Jenc");
    if (HAL_getVideotFrameBuff(&frame) != 0) {
        LOG_ERROR("HAL_getVideotFrameBuff Failed !!!");
        return -1;
    }
    LOG_INFO("get jpg hdal mem ! %u %u", frame.phyAddr[0], frame.phyAddr[1]);
    return 0;
}

i32 Jpeg_drvDupGetFrame(JPEG_DEV_INFO *device, std::unique_lock<std::mutex> &frameLock)
{
    if (BoardTypeParse_useFrameOut() == 0) {
        frameLock.lock(); // first: the newest picture is soon another one
        return scaleLatest(*device);
    }
    SAL_FRAME_BUF picture = {};
    if (openDup(*device) != 0 || DUP_askChanGetFrame(device->dupHandle, &picture) != 0)
        return -1;
    dsp::Cleanup giveBack([&] { DUP_askChanPutFrame(device->dupHandle, &picture); });
    frameLock.lock();
    return scale(picture, *device);
}
