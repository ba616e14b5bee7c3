// Start of frame distribution, and what other modules ask of its objects as a whole.
#include "vproc/dup_tsk.h"

#include <algorithm>
#include <iterator>
#include <mutex>

#include "capture/camera_abilities.h"
#include "capture/capt_geometry.h"
#include "capture/capt_tsk.h"
#include "platform/log.h"
#include "system/init_para.h"
#include "vproc/dup_drv.h"

// Creates, for each camera that the init parameters announce, a capture object and then the
// distribution objects fed by it, and turns object indexes into task ids and back. Separately it
// keeps a small table in which modules leave channel handles for one another. rowsLock guards that
// table alone, while a mirror change takes the lock of the distribution object itself. Start-up
// has to come before ids are asked for, since an object without its pstModPrm counts as absent.
LOG_SOURCE("DSP", "dup_tsk");

namespace {

struct LeftChannel {
    u32 key; // 0: the place is free
    DUP_CHAN_HANDLE *handle;
};
using Row = LeftChannel[10];

std::mutex rowsLock;
Row rows[2];

/** The first place with a key in its row, or NULL. The caller holds the lock. */
LeftChannel *findPlace(u32 row, u32 key)
{
    if (row >= std::size(rows))
        return nullptr;
    // Key 0 marks a free place, so a search for 0 finds the first free one, and another key finds
    // the first entry left under it.
    auto *place = std::ranges::find(rows[row], key, &LeftChannel::key);
    return place == std::end(rows[row]) ? nullptr : place;
}

} // namespace

i32 DUP_tskInit()
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_INFO("pstInitprm is null !!!");
        return 0;
    }
    LOG_WARN("uiTotaCapt:%d !!!", para->uiViChn);
    for (u32 i = 0; i < para->uiViChn; i++) {
        // Capture comes first because DUP_moduleCreate asks it for a channel. A failure ends the
        // loop at once and leaves the cameras before it created.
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
    // A handle kept from an earlier attempt is used again, so a repeat after a later step has
    // failed doesn't ask for a second one.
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
    // Objects are numbered camera by camera: with two for each camera, camera 1 has front object 2
    // and rear object 3.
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

DSP_TSK_ID DUP_moduleGetHandle(u32 idx)
{
    const bool isThere = idx < DUP_MAX_OBJ && dsp::dupObject(idx).pstModPrm;
    return isThere ? System_commonMakeTskID(SYSTEM_MOD_ID_DUP, idx) : 0;
}

i32 DUP_moduleDelete(DSP_TSK_ID id)
{
    if (System_commonGetModID(id) != SYSTEM_MOD_ID_DUP) {
        LOG_ERROR("Is Not Dup Mod, %x !!!", id);
        return -1;
    }
    u32 idx = System_commonGetModChn(id);
    // The id's channel is an object index. Asking for its handle again checks both the range and
    // whether the object exists.
    if (!DUP_moduleGetHandle(idx)) {
        LOG_ERROR("Dup Obj %d(Handle %x) is not Inited !!!", idx, id);
        return -1;
    }
    if (Dup_drvDelete(idx) != 0) {
        LOG_ERROR("uiObjIdx %d Dup Tsk Delete Drv Failed !!!", idx);
        return -1;
    }
    return 0;
}

i32 DUP_tskSetDupHandle(u32 row, u32 key, DUP_CHAN_HANDLE *handle)
{
    if (!handle) {
        LOG_ERROR("stDupHandle null !!!");
        return -1;
    }
    std::lock_guard guard(rowsLock);
    // Key 0 is refused, as it would leave the place marked free. A key in use isn't noticed: the
    // second handle takes another place, and lookups go on finding the first.
    LeftChannel *place = key ? findPlace(row, 0) : nullptr;
    if (!place)
        return -1;
    *place = {key, handle};
    return 0;
}

i32 DUP_tskGetDupHandle(u32 row, u32 key, DUP_CHAN_HANDLE **pHandle)
{
    if (!pHandle) {
        LOG_ERROR("stDupHandle null !!!");
        return -1;
    }
    std::lock_guard guard(rowsLock);
    const LeftChannel *place = key ? findPlace(row, key) : nullptr;
    if (!place)
        return -1;
    *pHandle = place->handle;
    return 0;
}

void DUP_tskPrintDupHandle()
{
    std::lock_guard guard(rowsLock);
    for (const Row &row : rows) {
        for (const auto &[key, handle] : row)
            LOG_INFO("%d %p\t", key, static_cast<void *>(handle));
        LOG_INFO(" ");
    }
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
