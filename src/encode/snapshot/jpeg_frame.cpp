// Takes pictures from where a board has them: the newest one of a camera or of image fusion, or the
// next one of its shared channel.
#include "encode/snapshot/jpeg_frame.h"

#include "capture/capt_geometry.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/text.h"
#include "system/capabilities.h"
#include "vproc/eif_drv.h"
#include "vproc/frameout_drv.h"

LOG_SOURCE("DSP_FRAME_OUT", "jpeg_drv");

namespace {

constexpr u32 fusionConsumer = 4;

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
i32 scaleLatest(const JPEG_DEV_INFO &device)
{
    // Fusion replaces the visible camera's pictures.
    bool isFused = device.dev == 0 && dsp::isFusing();
    LATEST_FRAME_REF ref;
    i32 result =
        isFused ? Eif_drvGetFrame(fusionConsumer, &ref) : FrameOut_drvGetFrame(device.dev, &ref);
    if (result != 0) {
        LOG_DEBUG(isFused ? "Eif_drvGetFrame err.ret: %d" : "FrameOut_drvGetFrame err.ret: %d",
                  result);
        return JPEG_NOTHING_NEW;
    }
    const u64 time = ref.frame->pts;
    if (time < device.since)
        return JPEG_NOTHING_NEW;
    if (scale(*ref.frame, device) != 0)
        return -1;
    // It can have taken so long that the pixels are another picture's, which may be valid, too.
    return ref.info->valid && ref.frame->pts == time ? 0 : JPEG_NOTHING_NEW;
}

} // namespace

JPEG_SIZE dsp::largestSnapshot()
{
    if (dsp::hasSmallPictures())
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

i32 Jpeg_drvDupGetFrame(const JPEG_DEV_INFO *device, const dsp::SharedPicture *next)
{
    if (!next)
        return scaleLatest(*device);
    // The host may have asked for a later one meanwhile.
    if (!next->isThere() || next->frame().pts < device->since)
        return JPEG_NOTHING_NEW;
    return scale(next->frame(), *device);
}
