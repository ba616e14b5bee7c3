// The USB camera as a capture object: finds the camera, reads its frames on a thread of its own and
// feeds them to the JPEG hardware, whose output the frame distribution takes.
#pragma once

#include "dsp/types.h"
#include "picture/jdec_hal.h"

struct USB_CAM_CAPT_CTRL;

extern "C" {
/** Prepares the capture object; the handle's outPort is the port of its pictures. */
i32 usbCamCapt_drvCreate(u32 idx, JDEC_CHAN **pHandle);

/** Pictures come as soon as there is a camera, and again when it comes back. */
i32 usbCapt_drvFrameStart();
i32 usbCapt_drvFrameStop();

/** For the reader: tries node after node until a camera has started, or a stop comes (-1). */
i32 usbCamCapt_drvNodeCheck(USB_CAM_CAPT_CTRL *pCtrl);
i32 usbCamCapt_drvDevStart(const char *nodeName);
i32 usbCamCapt_drvDevExit();
void *usbCam_drvGetFramesThr(void *pCtrl);

void usbCamCapt_drvSaveJpeg();    // the next coded frame goes to a file; kept for its name
void usbCamCapt_drvSaveJdecYUV(); // kept for its name
}
