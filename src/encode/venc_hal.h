// The SoC's encoder: one record for each of its eight paths. A channel is the slot of the stream
// that it serves; all calls for one channel but Venc_halSendFrame and Venc_halRequestIDR come one
// after the other.
#pragma once

#include "dsp/dsp.h"
#include "encode/venc_prm.h"
#include "pack/video_codec.h"
#include "platform/frame.h"

/** A unit of an encoded frame, in the encoder's own buffer. */
struct VENC_UNIT {
    const u8 *addr;
    u32 len;
};

/** One encoded frame. Its units stay until the frame is given back. */
struct VENC_FRAME_INFO {
    u32 valid;
    u32 width;
    u32 height;
    u32 fps;
    u32 uiNaluNum;
    u64 timeStamp; // milliseconds: given by the packing
    VENC_UNIT sps;
    VENC_UNIT pps;
    VENC_UNIT vps;
    VENC_UNIT data;
    VENC_UNIT jpeg;
    u32 frameType; // VENC_FRAME_TYPE
};

constexpr i32 VENC_NO_FRAME_YET = 1;

/** Where the pictures of a channel come from. */
enum VENC_DATA_MODE : u32 {
    VENC_MODE_BIND,       // the encoder takes them from the frame distribution by itself
    VENC_MODE_COPY,       // copies out of the frame distribution
    VENC_MODE_INSERT_YUV, // a picture of the host
    VENC_MODE_ROUTE,      // the feeder of the device's route sends them
    VENC_MODE_FUSION,     // a picture of the host, merged with a live one
};

/** Media memory for one picture. */
struct VENC_FRAME_BUF {
    u32 isMade;
    u32 size;
    u32 phyAddr;
    u8 *virAddr;
};

/** What the fusion of a host's picture with live video works on; all pictures are NV12. */
struct VENC_FUSION_BUF {
    u32 isMade;
    u32 width; // of the encoded picture
    u32 height;
    u32 bufSize;
    u8 *jpegBuf;
    u8 *decodeBuf;
    u32 fusedPhyAddr;
    u8 *fusedBuf;
    VENC_FRAME_BUF input; // what the encoder gets
    SOC_VIDEO_FRAME inputFrame;
};

/** The processing device that scales a route's pictures for up to three streams. */
struct VENC_PROC_CTRL {
    // Ids never come back: each is asked for once, 0 before.
    u32 device; // index
    u32 deviceId;
    u32 inPort;
    u32 outPorts[DSP_STREAM_CNT];
    u32 ctrlPath;
    u32 outPaths[DSP_STREAM_CNT];
};

extern "C" {
i32 Venc_halInit();
/** Without `useRotation` the pictures come as they are to be coded. */
i32 Venc_halCreateChn(u32 chn, u32 dataMode, const VENC_CHN_PRM *prm, u32 useRotation);
i32 Venc_halSetEncPrm(u32 chn, u32 dataMode, const VENC_CHN_PRM *prm);
i32 Venc_halStartChn(u32 chn);
i32 Venc_halStopChn(u32 chn);
i32 Venc_halDestroy(u32 chn);
i32 Venc_halDeleteChn(u32 chn);

/**
 * Waits only a moment, so that nobody has to wait long for the caller: then VENC_NO_FRAME_YET.
 * Every success is followed by one Venc_halPutFrame.
 */
i32 Venc_halGetFrame(u32 chn, VENC_FRAME_INFO *info);
i32 Venc_halPutFrame(u32 chn);
i32 Venc_halRequestIDR(u32 chn);

i32 Venc_halGetChan(u32 chn, u32 *inPort);
i32 Venc_halSendFrame(u32 chn, const SAL_FRAME_BUF *frame); // dropped by a channel that stands
i32 Venc_halInsertPic(u32 chn, const SAL_FRAME_BUF *frame);
i32 VencHal_PushInFrame(u32 chn, const VENC_FUSION_BUF *fusion);
i32 Venc_halAllocFrameBuf(VENC_FRAME_BUF *buf);
i32 Venc_halFusionAllocVencBuf(VENC_FUSION_BUF *fusion);

i32 Venc_halInitVideoProc(VENC_PROC_CTRL *ctrl, u32 width, u32 height);
i32 Venc_halBindProc(u32 outPath, u32 destInPort, u32 bind); // 1 binds, 0 unbinds
i32 Venc_halSendDataToProc(u32 path, const SAL_FRAME_BUF *frame);

i32 Hal_getFreeVencGroup(u32 *group); // 255 and -1 when all eight are taken; kept for its name
i32 Hal_setFreeVencGroup(u32 group);  // kept for its name
i32 Venc_halStartOutChn(u32 path, u32 width, u32 height);    // kept for its name
i32 Venc_halGetDataFromProc(u32 path, SAL_FRAME_BUF *frame); // kept for its name
i32 Venc_halPutDataToProc(u32 path, SAL_FRAME_BUF *frame);   // kept for its name
/** Kept for its name. */
i32 Venc_halVideoScale(const SAL_FRAME_BUF *source, SAL_FRAME_BUF *destination);
/** Kept for its name. */
u32 Venc_halIsNeedCrop(u32 width, u32 height); // 1 for yes
/** Kept for its name. */
i32 Venc_halCalCropInfo(u32 width, u32 height, u32 maxWidth, u32 maxHeight); // 0 when it fits
}

namespace dsp {

/** The SoC's record of a picture without gaps. */
SOC_VIDEO_FRAME describeNv12(u32 width, u32 height, u32 phyAddr);

} // namespace dsp
