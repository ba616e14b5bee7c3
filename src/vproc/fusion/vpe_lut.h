// Warps pictures through a table, in the SoC's scaling engine: image fusion lays the visible
// picture over the infrared one with it. One thread at a time.
//
//     vpe_sendFrameToVpe(&handle, &visible);
//     if (vpe_getOutFrame(&handle, &warped) == 0) {
//         ...
//         vpe_putOutFrame(&handle, &warped); // one picture at a time is out
//     }
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"
#include "soc/scaling_engine.h"
#include "vproc/vpe.h"

constexpr u32 VPE_LUT_CHN_MAX = 4;
constexpr u32 VPE_LUT_SIZE = SOC_WARP_SIDE * SOC_WARP_SIDE;

struct VPE_2DLUT_ATTR {
    u32 width; // of the pictures
    u32 height;
    u32 lut[VPE_LUT_SIZE]; // by rows; an entry is that of VPE_2DLUT_PRM
};
static_assert(sizeof(VPE_2DLUT_ATTR) == 16908);

struct VPE_OUT_ATTR {
    u32 width;
    u32 height;
    u32 rotation; // without effect
};

/** Of an ISP channel. */
struct VPE_LUT_OBJ {
    u32 isCreated;
    u32 isPathOpen;
    VPE_PROC_PRM device; // its ids and control path
    u32 mainPath;        // frames go in and come out here
    u32 extPath;
    u32 width;
    u32 height;
    u32 lut[VPE_LUT_SIZE];
    VPE_OUT_ATTR outAttr;
    SOC_VIDEO_FRAME pulled;
    u32 isUnreleased; // the unit has refused to take the last frame back
    u32 frameCount;
};

struct VPE_HANDLE {
    VPE_LUT_OBJ *obj;
    u32 ispChan;
};

extern "C" {
i32 vpe_halInit();
/** One that has failed goes on where it stopped. */
i32 vpe_halCreate(VPE_HANDLE *handle, u32 ispChan, const VPE_2DLUT_ATTR *attr);
i32 vpe_openProc(VPE_HANDLE *handle);
i32 vpe_halSet2dlutPrm(const VPE_HANDLE *handle);
i32 vpe_hal2dlutStart(VPE_HANDLE *handle);
i32 vpe_hal2dlutStop(VPE_HANDLE *handle);
i32 vpe_hal2dlutSetOutPrm(VPE_HANDLE *handle, const VPE_OUT_ATTR *attr);

i32 vpe_sendFrameToVpe(VPE_HANDLE *handle, const SAL_FRAME_BUF *frame);
i32 vpe_getOutFrame(VPE_HANDLE *handle, SAL_FRAME_BUF *frame); // waits up to 100 ms
i32 vpe_putOutFrame(VPE_HANDLE *handle, const SAL_FRAME_BUF *frame);
}
