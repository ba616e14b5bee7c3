// The SoC's encoder as a maker of JPEGs: one path for each channel, which codes one picture at a
// time. The driver lets one caller at a time use a channel.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

struct JPEG_ENC_PRM {
    u32 width;
    u32 height;
    u32 quality;
    u32 direction; // quarter turns; only a creation reads them
};

extern "C" {
i32 Jpeg_halInit();
i32 Jpeg_halCreateChn(u32 chan, const JPEG_ENC_PRM *prm); // also starts it
i32 Jpeg_halDeleteChn(u32 chan);
i32 Jpeg_halSetEncPrm(u32 chan, const JPEG_ENC_PRM *prm);
i32 Hal_setEncPrm(u32 chan, const JPEG_ENC_PRM *prm); // the step of the above in the SoC
i32 Jpeg_halGetChan(u32 chan, u32 *inPort);

/** `length` is the buffer's size before the call, the JPEG's after it; 0 when there is none. */
i32 Jpeg_halEncOnePic(u32 chan, const SAL_FRAME_BUF *frame, u8 *buffer, u32 *length);
i32 Jpeg_halGetPic(u32 chan, u8 *buffer, u32 *length, u32 capacity); // copies the last one

i32 Jpeg_halStart(u32 chan);          // kept for its name
i32 Jpeg_halStop(u32 chan);           // kept for its name
i32 Jpeg_halGetFrame();               // kept for its name
i32 Jpeg_halGetFreeGroup(u32 *group); // 8 to 23; 255 and -1 when all are taken; kept for its name
i32 Jpeg_halPutFreeGroup(u32 group);  // kept for its name
i32 Dfr_drvSetJpegEncPrm(u32 chan, const JPEG_ENC_PRM *prm); // kept for its name
}
