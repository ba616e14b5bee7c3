// A device of the SoC's video-processing unit that scales pictures for one user, who pushes each
// picture and pulls the results into frames of his own.
#pragma once

#include "board/soc/processing.h"
#include "dsp/types.h"

constexpr u32 VPE_OUT_MAX = 5;

struct VPE_RECT {
    i32 x;
    i32 y;
    i32 w;
    i32 h;
};

/** Zero at first use. */
struct VPE_PROC_PRM {
    u32 devIdx;
    u32 maxWidth; // of pushed pictures
    u32 maxHeight;
    u32 inId;
    u32 pathIds[SOC_PROCESSING_OUTPUTS];
    u32 outIds[SOC_PROCESSING_OUTPUTS];
    u32 ctrlId;
    u32 ctrlPath;
    u32 isCtrlOpen;
    SOC_PROCESSING_OUTPUT outPrm[VPE_OUT_MAX];
    u32 isPathOpen[VPE_OUT_MAX];
    u32 outCnt;    // outputs of the device
    u32 configCnt; // those in use
    u32 outEnable[VPE_OUT_MAX];
    const SOC_VIDEO_FRAME *inFrame;
    VPE_RECT inCrop[VPE_OUT_MAX];
    u32 inCropEnable[VPE_OUT_MAX];
    VPE_RECT outCrop[VPE_OUT_MAX]; // of the window
    u32 outCropEnable[VPE_OUT_MAX];
    VPE_RECT outWindow[VPE_OUT_MAX];
    u32 devEnable; // of a merge: the layer is shown
};
