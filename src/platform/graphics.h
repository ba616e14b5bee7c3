// The one door to the SoC's 2D graphics engine: scales, copies, turns and mirrors pictures by
// physical address. Called by the frame operations.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

enum GFX_OP : u32 {
    GFX_OP_SCALE = 0,
    GFX_OP_TRANSFORM = 1, // into another pixel format
    GFX_OP_MIRROR = 2,
    GFX_OP_ROTATE = 3,
    GFX_OP_NONE = 4,
    GFX_OP_COPY = 6,
};

/** One side of an operation; callers clear it before they fill it. */
struct GFX_FRAME_PRM {
    u32 width;
    u32 height;
    u32 format; // SocPixelFormat
    u32 word12;
    u32 direction; // SocDirection, of a destination
    u32 word20;
    SAL_CROP crop; // the region that is read or written
    u32 quality;   // of a scale's destination
    u32 words44[8];
    u32 noFlush; // of a source: 1 leaves the cache to the caller
    u32 words80[6];
};
static_assert(sizeof(GFX_FRAME_PRM) == 104);

extern "C" {
/** Of the buffer records only phyAddr and stride are read. */
i32 GfxControl(u32 op, const SAL_FRAME_BUF *srcBuf, const GFX_FRAME_PRM *srcPrm,
               const SAL_FRAME_BUF *dstBuf, const GFX_FRAME_PRM *dstPrm);
i32 NtGfx_DownSample(); // kept for its name
i32 NtGfx_I420toNV12(); // kept for its name
}
