// The objects of frame distribution: one for each camera, whose pictures it gives to many
// consumers. On boards that turn their pictures first, a second object behind each camera's own
// gives them upright.
#pragma once

#include "capture/capt_tsk.h"
#include "platform/mutex.h"
#include "vproc/dup_hal.h"

constexpr u32 DUP_MAX_OBJ = 5;

struct DUP_OUT_CHN_INFO {
    u32 NextModId; // SYSTEM_MOD_ID of the last owner
    u32 users;     // 0: free
};

struct DUP_MOD_PRM {
    u32 uiObjIdx;
    u32 ChanBeUsedNum;               // out channels in use
    CAPT_CHAN_HANDLE *pstCaptHandle; // NULL for an object behind another one
    DUP_MOD_PRM *source;             // that other one, else NULL
    SAL_MUTEX *lock;                 // of the channels and their settings, not of pictures
    DUP_OUT_CHN_INFO outChn[DUP_MAX_CHN];
    DUP_HAL_MODULE hal;
};

struct DUP_MOD_INFO {
    u32 uiInited; // creation has begun
    u32 useBind;
    DUP_MOD_PRM *pstModPrm;  // NULL until it is complete
    DUP_MOD_PRM *unfinished; // what a creation that failed has left: the next one goes on with it
};

struct DUP_CREATE_PRM {
    CAPT_CHAN_HANDLE *pstCaptHandle;
    u32 width; // of the camera's pictures
    u32 height;
};

extern "C" {
i32 Dup_drvCreate(u32 idx, const DUP_CREATE_PRM *prm);
i32 Dup_drvCreateAndBind(u32 idx, u32 srcIdx, const DUP_CREATE_PRM *prm);
/**
 * Refused while a channel is in use, also by an object behind this one. Meanwhile nobody may ask
 * for one.
 */
i32 Dup_drvDelete(u32 idx);

const char *Dup_drvModIDTostring(u32 modId);
i32 Dup_drvStatusInfo();
}

namespace dsp {

/** An entry of the registry; `idx` is below DUP_MAX_OBJ. */
const DUP_MOD_INFO &dupObject(u32 idx);

} // namespace dsp
