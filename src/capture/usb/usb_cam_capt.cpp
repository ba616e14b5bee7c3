// Searches, runs and stops the USB camera.
#include "capture/usb/usb_cam_capt.h"

#include <atomic>
#include <cstdio>

#include "capture/usb/vi_usb_camera.h"
#include "picture/jdec_drv.h"
#include "picture/jdec_hal.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/worker.h"

// Keeps a thread that finds the USB camera, reads its coded frames and hands them to the JPEG
// decoder. Starting makes one coded and one output frame, and from then on the thread uses them,
// together with the open device, until it releases both at its end. Failed frames add up until the
// thread closes the device and searches again, with a power reset if the camera opened but gave no
// picture. Other threads reach it only through the stop of the worker and the atomic save
// requests.
LOG_SOURCE("DSP_VDEC", "usbCam_capt_drv");

// The two frames are made at the start and freed by the reader thread when it ends, so no other
// thread may touch them in between.
struct USB_CAM_CAPT_CTRL {
    SAL_FRAME_BUF *inFrame; // the coded frame
    SAL_FRAME_BUF *outFrame;
    std::atomic<u32> saveJpegReq;
    std::atomic<u32> saveYuvReq; // recorded only: decoded pictures never come back here
    dsp::Worker reader;
};

namespace {

// Covers /dev/video0 to /dev/video16.
constexpr u32 nodeCount = 17;
constexpr u32 nodePauseMs = 500;
// 4,147,200 bytes, used for the coded and for the decoded frame alike. A decoded NV12 picture
// takes 1.5 bytes per pixel, so one of 1600 x 1200 needs 2,880,000.
constexpr u32 frameBufferSize = 1920 * 1080 * 2;
constexpr u32 errorsToSearch = 10;
constexpr u32 settledFrames = 6; // from here on each good frame forgives the errors before it

USB_CAM_CAPT_CTRL g_stUsbCamCapt;

// The data buffer goes first, because its address is kept in the record. The pointer is cleared so
// that a later release doesn't find the old address.
void freeFrame(SAL_FRAME_BUF *&frame)
{
    if (frame)
        SAL_allocMemFree(frame->virAddr[0]);
    SAL_allocMemFree(frame);
    frame = nullptr;
}

// On failure the record may exist without its buffer; makeFrames then frees whatever has been
// made.
bool makeFrame(SAL_FRAME_BUF *&frame)
{
    frame = dsp::allocRecord<SAL_FRAME_BUF>("UsbCam");
    if (frame)
        frame->virAddr[0] = static_cast<u8 *>(SAL_memAlloc(frameBufferSize, "usbCam"));
    return frame && frame->virAddr[0];
}

/** Takes one frame from the camera to the decoder. */
i32 passFrame(USB_CAM_CAPT_CTRL &ctrl, u32 &fpsErr)
{
    SAL_FRAME_BUF &in = *ctrl.inFrame, &out = *ctrl.outFrame;
    in.bufLen = frameBufferSize; // the frame before has left its own length there
    // bufLen goes in as the room in the buffer and comes back as the length of the coded frame,
    // which the parser and the decoder then use.
    if (VI_usbCam_read_frame(&ctrl.inFrame) != 0) {
        dsp::forgetUsbPictures();
        fpsErr++;
        LOG_WARN("read_frame FAIL!,fpsErr:%d! ", fpsErr);
        return -1;
    }
    u32 type;
    Jdec_drvParse(&in, &in.width, &in.height, &type);
    // The exchange takes and clears the request in one step, so a request that arrives while the
    // file is being written holds for the next frame. A failed save doesn't stop the decoding.
    if (ctrl.saveJpegReq.exchange(0) &&
        vi_usbCam_saveJpeg(in.virAddr[0], in.bufLen, in.width, in.height) != 0)
        LOG_ERROR("save usb camera jpeg err!");

    in.decMode = JDEC_MODE_HARD;
    out.bmpBufSize = out.bufLen = frameBufferSize;
    out.outType = JDEC_OUT_NV12;
    if (Jdec_drvUsbCamProcExt(&in, &out) != 0) {
        LOG_ERROR("Jdec_drvJpgProcExt fail");
        fpsErr++;
        return -1;
    }
    return 0;
}

/** Ends what a start has begun. Nobody else uses camera and frames any more. */
void releaseCamera(USB_CAM_CAPT_CTRL &ctrl)
{
    // The device is stopped before the frames are freed.
    usbCamCapt_drvDevExit();
    dsp::forgetUsbPictures();
    freeFrame(ctrl.inFrame);
    freeFrame(ctrl.outFrame);
}

i32 makeFrames(USB_CAM_CAPT_CTRL &ctrl)
{
    if (makeFrame(ctrl.inFrame) && makeFrame(ctrl.outFrame))
        return 0;
    LOG_ERROR("no memory for frames");
    freeFrame(ctrl.inFrame);
    freeFrame(ctrl.outFrame);
    return -1;
}

} // namespace

// The decoder is initialised before a channel is asked of it; the channel's status is passed on as
// it is.
i32 usbCamCapt_drvCreate(u32 idx, JDEC_CHAN **pHandle)
{
    if (Jdec_drvInit() != 0) {
        LOG_ERROR("Jdec_drvInit err!");
        return -1;
    }
    return Jdec_drvUsbCamAskCreatechn(idx, pHandle);
}

// --- Camera -------------------------------------------------------------------------------------

i32 usbCamCapt_drvDevStart(const char *nodeName)
{
    // This call also stores the name that VI_usbCam_openDev opens, so it can't be left out or
    // moved behind it.
    if (VI_usbCam_isCharNode(nodeName) != 0) {
        LOG_DEBUG("VI_usbCam_isCharNode err, nodeName:'%s'!", nodeName);
        return -1;
    }
    LOG_INFO("=======================VI_usbCam_isCharNode SUCCESS!");
    if (VI_usbCam_openDev() != 0) {
        LOG_ERROR("open usbcam fail!");
        return -1;
    }
    LOG_INFO("=======================VI_usbCam_openDev SUCCESS!");
    // From here on each early return closes the device again, so a node that fails halfway leaves
    // nothing open for the next one. Only the dismissal at the end keeps it open.
    dsp::Cleanup closeDevice([] { VI_usbCam_closeDev(); });
    if (VI_usbCam_init_device() != 0) {
        LOG_ERROR("init usbcam fail!");
        return -1;
    }
    LOG_INFO("=======================VI_usbCam_init_device SUCCESS!");
    if (VI_usbCam_start_capturing() != 0) {
        LOG_ERROR("start_capturing fail!");
        return -1;
    }
    LOG_INFO("=======================usbCamCapt_drvDevStart SUCCESS!");
    closeDevice.dismiss();
    return 0;
}

// The device is closed even if the stream couldn't be stopped, and the status is that of the
// closing.
i32 usbCamCapt_drvDevExit()
{
    if (VI_usbCam_stop_capturing() != 0)
        LOG_ERROR("VI_usbCam_stop_capturing err!");
    return VI_usbCam_closeDev();
}

i32 usbCamCapt_drvNodeCheck(USB_CAM_CAPT_CTRL *pCtrl)
{
    LOG_WARN("searching the usb camera");
    for (u32 n = 0;; n++) {
        // After node 16 has failed, the power is switched off and on and the search begins again
        // at node 0. The pauses alone make a round last 8.5 seconds.
        if (n == nodeCount) { // none answers: the camera may hang
            VI_usbCam_PowerReset();
            n = 0;
        }
        char node[16];
        snprintf(node, sizeof(node), "/dev/video%d", n);
        if (usbCamCapt_drvDevStart(node) == 0) {
            LOG_WARN("fount usb device node:%s", node);
            return 0;
        }
        // Pauses between two nodes, and is also where a stop ends a search that would otherwise go
        // on without limit.
        if (!pCtrl->reader.turn(nodePauseMs))
            return -1;
        LOG_DEBUG("fail to init node:'%s' ,continue searching next ...", node);
    }
}

// --- Reader thread ------------------------------------------------------------------------------

void *usbCam_drvGetFramesThr(void *pCtrl)
{
    auto &ctrl = *static_cast<USB_CAM_CAPT_CTRL *>(pCtrl);
    u32 fpsErr = 0, frames = 0;
    bool isSilent = false; // found anew after errors, and no picture since
    // The result isn't looked at: after a stop the loop below ends as well.
    usbCamCapt_drvNodeCheck(&ctrl);
    while (ctrl.reader.turn()) {
        if (passFrame(ctrl, fpsErr) == 0) {
            isSilent = false;
            // The good frames are counted from the start of the thread, not in a row. Up to the
            // fifth, errors add up in spite of them; from the sixth on, each clears the count.
            if (++frames >= settledFrames)
                fpsErr = 0;
            continue;
        }
        if (fpsErr < errorsToSearch)
            continue;
        LOG_WARN("here fpsErr >= 10 ");
        // The search opens nodes itself, so the old device has to be closed first. The error count
        // stays as it is: one more failure before a good frame clears it leads straight back here,
        // and then isSilent brings the power reset.
        usbCamCapt_drvDevExit();
        if (isSilent) // it opens, but hangs
            VI_usbCam_PowerReset();
        isSilent = usbCamCapt_drvNodeCheck(&ctrl) == 0;
        if (isSilent)
            LOG_WARN(" usbCamCapt_drvNodeCheck SUCCESS!");
    }
    LOG_WARN("USB Camera have not been started!");
    // Done by the thread itself, after its last use of device and frames.
    releaseCamera(ctrl);
    LOG_WARN(" now exiting from thread:usbCam_drvGetFramesThr");
    return nullptr;
}

void usbCamCapt_drvSaveJpeg()
{
    // Only leaves a note for the reader. Requests that come before its next frame merge into one.
    g_stUsbCamCapt.saveJpegReq = 1;
}

void usbCamCapt_drvSaveJdecYUV()
{
    g_stUsbCamCapt.saveYuvReq = 1;
}

// --- Start and stop -----------------------------------------------------------------------------

i32 usbCapt_drvFrameStart()
{
    USB_CAM_CAPT_CTRL &ctrl = g_stUsbCamCapt;
    // makeFrames overwrites both frame pointers without freeing them, so it must not run while a
    // reader still holds frames.
    auto prepare = [&] { return makeFrames(ctrl); };
    if (ctrl.reader.start(usbCam_drvGetFramesThr, &ctrl,
                          {.prepare = prepare, .create = SAL_thrInheritCreate}) != 0)
        return -1;
    LOG_INFO("usbCapt_drvFrameStart finish!!");
    return 0;
}

i32 usbCapt_drvFrameStop()
{
    g_stUsbCamCapt.reader.stop(); // a wait for a frame lasts up to two seconds
    LOG_INFO("usbCapt_drvFrameStop finish!!");
    return 0;
}
