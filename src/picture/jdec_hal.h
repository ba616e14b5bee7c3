// JPEG decoding with the SoC's decoder unit: channel 0 for pictures, channel 1 for the frames of
// the USB camera. Used by the picture decoder and the USB camera.
#pragma once

#include <mutex>

#include "dsp/types.h"
#include "platform/frame.h"

/** One decoder channel. It lives as long as the process. */
struct JDEC_CHAN {
    std::mutex lock; // held while a picture goes through
    u32 created;
    u32 inPort;
    u32 outPort; // what the frame distribution binds for the USB camera
    u32 path;
    u32 block; // the bitstream area
    u32 phyAddr;
    u8 *virAddr;
    u32 size;
    u32 writePos; // of the next coded picture in the bitstream area
};

constexpr u32 JDEC_CHAN_PICTURE = 0;
constexpr u32 JDEC_CHAN_USB = 1;
constexpr u32 JDEC_CHAN_COUNT = 2;

/** Output dataFormat of USB camera frames that are not to become a BMP. */
constexpr u32 JDEC_FORMAT_NO_BMP = 9;

/** Request for an output frame; a block is taken when phyAddr is 0, and entered here. */
struct JDEC_FRAME_REQ {
    u32 pixelFormat;
    u32 ddrId; // HAL_DDR_FIRST or HAL_DDR_SECOND; once there is a block the SoC's own id, 0 or 1
    u32 phyAddr;
    u8 *virAddr;
    u32 blk;
    u32 size;
    u32 width;
    u32 height;
};
static_assert(sizeof(JDEC_FRAME_REQ) == 32);

extern "C" {
i32 Jdec_halCreate(u32 chan);
i32 Jdec_halDelete(u32 chan);
i32 Jdec_halSetPrm(u32 chan, u32 prm);
i32 Jdec_GetHandle(u32 chan, JDEC_CHAN **pHandle);

i32 Jdec_halHardJpgProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);
i32 Jdec_halUsbCamHardProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);

i32 Jdec_halMemAlloc(SOC_VIDEO_FRAME *pFrame, u32 noMap, u32 ddrId);
i32 Jdec_halAllocFrameBuf(JDEC_FRAME_REQ *pReq, SOC_VIDEO_FRAME *pFrame); // kept for its name
}

namespace dsp {

/**
 * The unit keeps the USB camera's newest pictures for whoever looks next. Called when the camera
 * gives no more: that may be hours later.
 */
void forgetUsbPictures();

} // namespace dsp
