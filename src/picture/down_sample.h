// Shrinks pictures in ordinary memory to a fixed size with their aspect kept; the bands left over
// become near-white. Used by the face module before detection and modelling.
#pragma once

#include "dsp/types.h"

struct ZORDS_FRAME_PRM {
    const u8 *srcBuf;
    u32 srcWidth;  // a multiple of 4
    u32 srcHeight; // a multiple of 4
    u32 srcStride;
    u32 srcPadRows; // rows between the used ones and the chroma plane
    u8 *dstBuf;
    u32 dstWidth; // even; also the line pitch
    u32 dstHeight;
};
static_assert(sizeof(ZORDS_FRAME_PRM) == 32);

enum ZordsResult : u32 {
    ZORDS_DONE = 1,
    ZORDS_BAD_SIZE = 0x80000000, // or a buffer is missing
    ZORDS_NO_RECORD = 0x80000001,
};

extern "C" {
u32 ZORDS_DownSmpOneFrame_NV12(const ZORDS_FRAME_PRM *pPrm);
u32 ZORDS_DownSmpOneFrame_I420(const ZORDS_FRAME_PRM *pPrm); // kept for its name
/** I420 without gaps: srcStride and srcPadRows are ignored, all sizes are multiples of 4. */
u32 ZORDS_DownSmpOneFrame(const ZORDS_FRAME_PRM *pPrm);   // kept for its name
u32 ZORDS_DownSmpOneFrame_Y(const ZORDS_FRAME_PRM *pPrm); // kept for its name

/** One plane, shrunk by `ratio` to w x h bytes; the last counts w and h in chroma pairs. */
using ZORDS_SAMPLER = void(u8 *dst, const u8 *src, u32 w, u32 h, u32 dstPitch, u32 srcPitch,
                           float ratio);
ZORDS_SAMPLER ZORDS_downsmp_proc;
ZORDS_SAMPLER ZORDS_downsmp_proc_I420;
ZORDS_SAMPLER ZORDS_downsmp_proc_uv_I420;
ZORDS_SAMPLER ZORDS_downsmp_proc_NV12;
ZORDS_SAMPLER ZORDS_downsmp_proc_uv_NV12;
}
