// A device of the SoC's video-processing unit that scales pictures for one user, who pushes each
// picture and pulls the results into frames of his own.
//
//     vpe_halGetResource(&prm, 0);
//     prm.outCnt = prm.configCnt = 1;
//     prm.outWindow[0] = {0, 0, 640, 480};
//     prm.inFrame = picture.pVideoFrame;
//     vpe_halPrmInit(&prm, &width, &height); // the size of the caller's frame
//     VPE_PROC_PRM *prms[] = {&prm};
//     vpe_halProcSet(prms, 1);
//     vpe_halProcPushPull(&prm, frame.pVideoFrame, 0);
//     ...
//     vpe_halProcRelease(&prm, frame.pVideoFrame, 0);
#pragma once

#include "dsp/types.h"
#include "platform/refused.h"
#include "soc/processing.h"

constexpr u32 VPE_OUT_MAX = 5;
constexpr u32 VPE_MOST_LENT = 8; // frames of an output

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
    VPE_RECT outWindow[VPE_OUT_MAX]; // where it lies in the caller's frame
    u32 outExtra[VPE_OUT_MAX];
    u32 devEnable; // of a merge: the layer is shown
    dsp::RefusedRecords<SOC_VIDEO_FRAME, VPE_MOST_LENT> refused[VPE_OUT_MAX];
};

/** What one picture becomes; flags of 0 leave a crop out. */
struct VPE_MUL_CHN_SCALE_PRM {
    u32 count;
    u32 inCropEnable[VPE_OUT_MAX];
    VPE_RECT inCrop[VPE_OUT_MAX];
    VPE_RECT outWindow[VPE_OUT_MAX];
    u32 outCropEnable[VPE_OUT_MAX];
    VPE_RECT outCrop[VPE_OUT_MAX];
    u32 outExtra[VPE_OUT_MAX];
};

// Moving pictures answers the unit's own result, so compare with 0 only.
extern "C" {
/** Takes what the record lacks of the device's ids, unless `taken`. */
i32 vpe_halGetResource(VPE_PROC_PRM *prm, u32 taken);

/** Describes an output with its window in a frame of this size. */
i32 vpe_halOutPrmInit(VPE_PROC_PRM *prm, u32 outWidth, u32 outHeight, u32 i);
/** Describes all outputs in use; the sizes are those of the caller's frames. */
i32 vpe_halPrmInit(VPE_PROC_PRM *prm, const u32 widths[], const u32 heights[]);
i32 vpe_halScalePrmInit(VPE_PROC_PRM *prm, const VPE_MUL_CHN_SCALE_PRM *request, const u32 widths[],
                        const u32 heights[]);

/** Brings devices up as they are described, or to their new description. */
i32 vpe_halProcSet(VPE_PROC_PRM *const prms[], u32 n);
i32 vpe_halProcCtrlSet(VPE_PROC_PRM *prm);
i32 vpe_halOpenProcPath(VPE_PROC_PRM *prm, u32 i);
i32 vpe_halProcOutSet(VPE_PROC_PRM *prm, u32 i);
i32 vpe_halProcStart(VPE_PROC_PRM *prm, u32 i);
i32 vpe_halProcStop(VPE_PROC_PRM *prm, u32 i);
/** Gives a running output its new description. */
i32 vpe_halProcReSet(VPE_PROC_PRM *prm, u32 i);
i32 vpe_halProcClose(VPE_PROC_PRM *prm); // kept for its name

/**
 * Draws the input picture into a frame, which stays lent until it is released. One whose release
 * fails is released again before the next picture: its record may be gone by then.
 */
i32 vpe_halProcPushPull(VPE_PROC_PRM *prm, SOC_VIDEO_FRAME *outFrame, u32 i);
i32 vpe_halProcRelease(VPE_PROC_PRM *prm, SOC_VIDEO_FRAME *outFrame, u32 i);
/** The same in two steps for several outputs: their frames are linked by `next`. */
i32 vpe_halProcOnlyPush(VPE_PROC_PRM *prm, SOC_VIDEO_FRAME *outFrame, u32 i);
i32 vpe_halProcPullRelease(VPE_PROC_PRM *prm, SOC_VIDEO_FRAME *outFrame, u32 i);
}
