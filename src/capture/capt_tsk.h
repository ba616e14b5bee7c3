// The capture objects, one for each camera of the device, the handle through which the frame
// distribution takes their frames, and the host's camera commands.
#pragma once

#include <cstddef>

#include "platform/frame.h"
#include "system/task_id.h"

constexpr u32 CAPT_MAX_OBJ = 3;

constexpr u32 CAPT_BLIT_SET_DEPTH = 1; // other commands of SetBlitPrm do nothing

struct CAPT_BLIT_PRM {
    u32 cmd;
    const u32 *data;
};

struct CAPT_CHAN_HANDLE;

using CAPT_FRAME_OP = i32 (*)(CAPT_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);
using CAPT_BIND_OP = i32 (*)(CAPT_CHAN_HANDLE *handle, const void *bind);
using CAPT_PRM_OP = i32 (*)(CAPT_CHAN_HANDLE *handle, const CAPT_BLIT_PRM *prm);

/** The output of a capture object. Test an operation for NULL before the call. */
struct CAPT_CHAN_HANDLE {
    u32 outIdx;
    u32 usbCam;  // 1: the pictures come out of the hardware decoder behind `outport`
    u32 outport; // id of the SoC unit's output, to bind a processing unit behind
    DSP_TSK_ID module;
    CAPT_FRAME_OP GetBlit;
    CAPT_FRAME_OP PutBlit;
    CAPT_BIND_OP BindBlit;
    CAPT_PRM_OP SetBlitPrm;
    CAPT_PRM_OP GetBlitPrm;
};

extern "C" {
i32 Capt_tskInit();
i32 Capt_tskDeInit();         // kept for its name
i32 Capt_tskDelete(u32 chan); // kept for its name
i32 CAPT_moduleCreate(u32 idx);
i32 CAPT_moduleDelete();                                    // kept for its name
i32 CAPT_askCreateChan(u32 idx, CAPT_CHAN_HANDLE **handle); // once for each object

i32 Capt_opGetBlit(CAPT_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);
i32 Capt_opPutBlit(CAPT_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);
i32 Capt_opBindBlit(CAPT_CHAN_HANDLE *handle, const void *bind); // kept for its name
i32 Capt_opSetBlitPrm(CAPT_CHAN_HANDLE *handle, const CAPT_BLIT_PRM *prm);

const char *Capt_tskGetFuncitonList();
}
