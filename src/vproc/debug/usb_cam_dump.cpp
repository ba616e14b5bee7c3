// Dumps pictures of the USB camera as they come out of the frame distribution.
#include "vproc/debug/usb_cam_dump.h"

#include "platform/clock.h"
#include "platform/file.h"
#include "platform/frame.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "system/task_id.h"
#include "vproc/dup_chan.h"

LOG_SOURCE("DSP_VDEC", "usbCam_capt_drv");

namespace {

constexpr u32 usbDupIndex = 2;
constexpr u32 width = 1600;
constexpr u32 height = 1200;
constexpr char dumpPath[] = "/mnt/sd/usb_dumpFromDup.yuv";
constexpr u32 pauseMs = 20;

DUP_CHAN_HANDLE *channel; // asked for once

/** Counts the frames of each second, and reports every 30th. */
void countFrame()
{
    constexpr u64 second = 1000000;
    constexpr u32 reportedSecond = 30;
    static u64 start;
    static u32 frames, seconds;
    u64 now = 0;
    SAL_getCurrentTimeUs(&now);
    if (start == 0)
        start = now;
    frames++;
    if (now - start < second)
        return;
    if (++seconds % reportedSecond == 0)
        LOG_INFO("%ld |%s fps: %d", long(now - start), "dup", frames);
    start = now;
    frames = 0;
}

i32 askForChannel()
{
    DUP_ASK_PRM request = {SYSTEM_MOD_ID_CAPT, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
    if (DUP_askCreateChan(usbDupIndex, &channel, &request) != 0) {
        LOG_ERROR("Dup Ask Chn Failed !!!");
        return -1;
    }
    LOG_WARN("Dup Ask Chn SUCCESS !!!");
    return 0;
}

i32 savePicture(const SAL_FRAME_BUF &frame)
{
    if (frame.phyAddr[0] == 0) {
        LOG_ERROR("Get physical addr error !!\r");
        return -1;
    }
    void *pixels = HAL_memMmap(0, frame.phyAddr[0], frame.bufLen);
    if (!pixels) {
        LOG_ERROR("memory map error !!\r");
        return -1;
    }
    i32 written = SAL_WriteFile(dumpPath, pixels, frame.bufLen);
    if (written != 0)
        LOG_ERROR("SAL_WriteFile err !!\r");
    else
        LOG_WARN("save YUV >>>>>>>>>>>>>>>>> %s SUCCESS !!\r", dumpPath);
    if (i32 result = HAL_memUmap(pixels, frame.bufLen)) {
        LOG_ERROR("HAL_memUmap(%d) !!\r", result);
        return -1;
    }
    return written;
}

} // namespace

i32 usbCam_drvGetYUVfromDup()
{
    if (!channel && askForChannel() != 0)
        return -1;
    DUP_OUT_ATTR size = {.width = width, .height = height};
    DUP_CMD_PRM command = {DUP_CMD_SET_OUTCHN, &size};
    if (DUP_askChanSetParam(channel, &command) != 0) {
        LOG_ERROR("DUP_askChanSetParam Failed !!!");
        return -1;
    }
    LOG_WARN("DUP_askChanSetParam SUCCESS !!!");

    SAL_FRAME_BUF frame = {};
    if (dsp::askForOne(DUP_askChanGetFrame, channel, &frame) != 0) {
        LOG_ERROR("DUP_askChanGetFrame Failed !!!");
        return -1;
    }
    countFrame();
    i32 saved = savePicture(frame);
    if (i32 result = DUP_askChanPutFrame(channel, &frame)) {
        LOG_ERROR("DUP_askChanPutFrame err ret:%d!!\r", result);
        return -1;
    }
    SAL_msleep(pauseMs);
    return saved;
}
