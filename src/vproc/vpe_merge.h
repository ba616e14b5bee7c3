// Lays two pictures on a background. The display shows a thermal picture beside the live one this
// way.
//
//     merge.background.inFrame = canvas.pVideoFrame;
//     merge.show[0].devEnable = merge.show[1].devEnable = 1;
//     vpe_halMergeProcInit(&merge, rects, width, height);
//     merge.source[0] = &thermal;
//     merge.source[1] = &live;
//     SAL_FRAME_BUF merged = {}; // without a SoC record it gets the merge's own frame
//     if (vpe_getMergeOutFrame(&merge, &merged) == 0) {
//         ...
//         vpe_putMergeOutFrame(&merge, &merged);
//     }
#pragma once

#include "platform/frame.h"
#include "vproc/vpe.h"

/** The caller's, zero at first use; he lets one thread at a time use it. */
struct VPE_MERGE_PRM {
    VPE_PROC_PRM background;
    VPE_PROC_PRM show[2]; // the second one lies on top
    const SAL_FRAME_BUF *source[2];
    u32 isInited;
    SAL_FRAME_BUF outFrame; // the merge's own
};

extern "C" {
/** Later calls move the two windows, and follow the display's size. */
i32 vpe_halMergeProcInit(VPE_MERGE_PRM *merge, const SAL_CROP showRects[2], u32 dispWidth,
                         u32 dispHeight);
/** Frees the merge's own frame; the devices stay for the next set-up. */
i32 vpe_halMergeProcDeInit(VPE_MERGE_PRM *merge); // kept for its name
i32 vpe_getMergeOutFrame(VPE_MERGE_PRM *merge, SAL_FRAME_BUF *outFrame);
i32 vpe_putMergeOutFrame(VPE_MERGE_PRM *merge, SAL_FRAME_BUF *outFrame);

// The steps of a set-up.
i32 vpe_halMergeProcStart(VPE_MERGE_PRM *merge);
i32 vpe_halMergeProcReset(VPE_PROC_PRM *const layers[], u32 n);
}
