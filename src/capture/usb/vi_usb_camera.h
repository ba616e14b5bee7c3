// One UVC camera behind a V4L2 node: opened, set to MJPEG, read frame by frame, closed. Used by the
// USB camera capture alone.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

extern "C" {
i32 VI_usbCam_isCharNode(const char *nodeName);
i32 VI_usbCam_openDev();
i32 VI_usbCam_init_device();
i32 VI_usbCam_start_capturing();
i32 VI_usbCam_check_files(); // waits until a frame can be read
i32 VI_usbCam_read_frame(SAL_FRAME_BUF **ppFrame);
i32 VI_usbCam_stop_capturing();
i32 VI_usbCam_closeDev();
i32 VI_usbCam_PowerReset();
i32 vi_usbCam_saveJpeg(const void *buf, u32 size, u32 width, u32 height);
}
