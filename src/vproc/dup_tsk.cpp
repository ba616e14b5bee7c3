// Start of frame distribution, and the host's mirror command.
#include "vproc/dup_tsk.h"

#include "capture/camera_abilities.h"
#include "capture/capt_geometry.h"
#include "capture/capt_tsk.h"
#include "platform/log.h"
#include "system/init_para.h"
#include "vproc/dup_drv.h"

LOG_SOURCE("DSP", "dup_tsk");

i32 DUP_tskInit()
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_INFO("pstInitprm is null !!!");
        return 0;
    }
    LOG_WARN("uiTotaCapt:%d !!!", para->uiViChn);
    for (u32 i = 0; i < para->uiViChn; i++) {
        if (CAPT_moduleCreate(i) != 0) {
            LOG_ERROR("CAPT_moduleCreate err!");
            return -1;
        }
        LOG_INFO("chan:%d CAPT_moduleCreate SUCCESS!", i);
        if (DUP_moduleCreate(i) != 0) {
            LOG_ERROR("chan:%d DUP_moduleCreate err!", i);
            return -1;
        }
        LOG_INFO("chan:%d DUP_moduleCreate SUCCESS!", i);
    }
    LOG_INFO("DUP Created SUC !!!");
    return 0;
}

i32 DUP_moduleCreate(u32 idx)
{
    if (idx >= DUP_MAX_OBJ) {
        LOG_ERROR("uiIdx %d larger than DUP_MAX_OBJ!!!", idx);
        return -1;
    }
    static CAPT_CHAN_HANDLE *captures[DUP_MAX_OBJ]; // each is given out once
    if (!captures[idx] && CAPT_askCreateChan(idx, &captures[idx]) != 0) {
        LOG_ERROR("pstCaptChanHandle null !!!");
        return -1;
    }
    DUP_CREATE_PRM create = {captures[idx], 0, 0};
    VIDEO_MATRIX_INFO picture;
    if (!dsp::readSource(picture, dsp::viAbility(idx, VI_MODE_TYPE)))
        return -1;
    create.width = picture.captWidth;
    create.height = picture.captHeight;

    u32 objects = dsp::objectsPerCamera();
    u32 front = idx * objects;
    if (Dup_drvCreate(front, &create) != 0) {
        LOG_ERROR("Dup Tsk Init Drv Failed ,uiObjIdx = %d!!!", idx);
        return -1;
    }
    if (objects == 1)
        return 0;

    u32 rear = front + 1;
    if (Dup_drvCreateAndBind(rear, front, &create) != 0) {
        LOG_ERROR("Dup Tsk Init Drv Failed ,uiObjIdx = %d!!!", rear);
        return -1;
    }
    return 0;
}

i32 DUP_setInMirror(u32 idx, u32 mirror)
{
    DUP_MOD_PRM *mod = idx < DUP_MAX_OBJ ? dsp::dupObject(idx).pstModPrm : nullptr;
    i32 ret = -1;
    if (mod) {
        dsp::MutexGuard guard(mod->lock);
        ret = Dup_halSetInMirror(&mod->hal, mirror);
    }
    if (ret != 0)
        LOG_ERROR("set DUP_CMD_SET_MIRROR error,ret = %d!!!", ret);
    return 0;
}
