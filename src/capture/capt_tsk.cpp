// The capture objects: a sensor's channel or the USB camera behind each.
#include "capture/capt_tsk.h"

#include <atomic>

#include "capture/camera_abilities.h"
#include "capture/capt_drv.h"
#include "capture/usb/usb_cam_capt.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/init_para.h"

// Keeps a record for each camera and turns it into a handle whose function pointers let others
// take frames and give them back. Capt_tskInit fills the table, CAPT_moduleCreate then opens a
// camera and stores its output port and task id, and CAPT_askCreateChan copies both into the
// handle, so the three must run in that order. A frame call on a sensor's handle goes from its
// task id to the record and on to the driver's channel. The global table has no lock; just the
// claim on a handle is atomic.
LOG_SOURCE("DSP", "capt_tsk");

namespace {

// A new record must start zeroed: CAPT_moduleCreate takes a nonzero uiOutPort to mean that the
// camera already exists.
struct CAPT_OBJ_PRM {
    u32 uiObjIdx;
    u32 outCount; // handles given out, 0 or 1
    u32 uiOutPort;
    u32 isUsbCam;
    JDEC_CHAN *usbCamHandle;
    std::atomic<u32> isOutCreated;
    CAPT_CHAN_HANDLE *handle;
    DSP_TSK_ID taskId; // 0 for the USB camera
};

// Slots fill from the front and are never emptied, so those below objCount hold a record.
struct CAPT_TSK_CTRL {
    u32 objCount;
    CAPT_OBJ_PRM *obj[CAPT_MAX_OBJ];
};

CAPT_TSK_CTRL g_stCaptTskCtrl;

// An index beyond the table and a slot not yet filled both give nullptr, so callers need one test
// for the two.
CAPT_OBJ_PRM *findObject(u32 idx)
{
    return idx < CAPT_MAX_OBJ ? g_stCaptTskCtrl.obj[idx] : nullptr;
}

/** Whether an operation has all that it needs; a refusal is logged. */
bool isUsable(const CAPT_CHAN_HANDLE *handle, const void *record)
{
    if (handle && record)
        return true;
    LOG_ERROR(handle ? "Buff is NULL !!!" : "Chn Handle has no Obj !!!");
    return false;
}

// The handle's module is a task id built from the object's index, so its channel part leads back
// to the record: object 1 yields channel 1, then obj[1].
CAPT_OBJ_PRM *Capt_tskGetChnPrm(const CAPT_CHAN_HANDLE *handle)
{
    return findObject(System_commonGetModChn(handle->module));
}

/** The driver's channel behind a handle. */
u32 channelOf(const CAPT_CHAN_HANDLE *handle)
{
    return System_commonGetModChn(Capt_tskGetChnPrm(handle)->taskId);
}

} // namespace

i32 Capt_tskInit()
{
    u32 count = SystemPrm_getDspInitPara()->uiViChn;
    LOG_WARN("totalCaptDev:%d !!!", count);
    if (Capt_drvGetDrvCtrl()->createdCount != 0) { // the driver would forget that they run
        LOG_ERROR("Capt has its cameras already !!!");
        return -1;
    }
    if (count > CAPT_MAX_OBJ) {
        LOG_ERROR("uiIdx %d larger than CAPT_MAX_OBJ!!!", count);
        return -1;
    }
    // Going on from objCount keeps the records of an earlier attempt. If two of three were
    // allocated then, this run adds just the third.
    while (g_stCaptTskCtrl.objCount < count) { // a start that failed has left some
        LOG_INFO("1.Capt tsk create start !!!");
        auto *obj = dsp::allocRecord<CAPT_OBJ_PRM>("Capt");
        if (!obj) {
            LOG_ERROR("Capt Obj Alloc Failed !!!");
            LOG_ERROR("Capt_tskObjInit Failed !!!");
            return -1;
        }
        g_stCaptTskCtrl.obj[g_stCaptTskCtrl.objCount++] = obj;
        LOG_INFO("2.Capt tsk create done !!!");
    }
    if (Capt_drvInit() != 0) {
        LOG_ERROR("Capt_drvInit err !!!");
        return -1;
    }
    // Must be set before CAPT_moduleCreate reads it to choose between the USB camera and a sensor.
    if (count == CAPT_MAX_OBJ && dsp::hasUsbCamera())
        g_stCaptTskCtrl.obj[2]->isUsbCam = 1;
    LOG_INFO("CAPT Created SUC !!!");
    return 0;
}

i32 Capt_tskDeInit()
{
    return 0;
}

i32 Capt_tskDelete(u32 chan)
{
    return Capt_drvDelete(chan);
}

i32 CAPT_moduleCreate(u32 idx)
{
    if (idx >= CAPT_MAX_OBJ) {
        LOG_ERROR("uiIdx %d larger than CAPT_MAX_OBJ!!!", idx);
        return -1;
    }
    CAPT_OBJ_PRM *obj = findObject(idx);
    if (!obj) {
        LOG_ERROR("!!!");
        return -1;
    }
    if (obj->uiOutPort) // since a start that failed later
        return 0;
    if (obj->isUsbCam) {
        if (usbCamCapt_drvCreate(idx, &obj->usbCamHandle) != 0) {
            LOG_ERROR(" usbCamCapt_drvCreate err!");
            return -1;
        }
        LOG_INFO(" after usbCamCapt_drvCreate pstObjPrm->usbCamHandle:%p!", obj->usbCamHandle);
        // The USB path ends here with taskId unset; the port marks the camera as created.
        obj->uiOutPort = obj->usbCamHandle->outPort;
        return 0;
    }
    if (idx >= CAPT_DRV_CHN_MAX) { // the third camera is always the USB camera
        LOG_WARN("need not run CAPT_initCreatePrm!!");
        return -1;
    }

    CAPT_CREATE_PRM prm = {dsp::viAbility(idx, VI_MAX_WIDTH), dsp::viAbility(idx, VI_MAX_HEIGHT),
                           dsp::cameraFrameRate()};
    if (Capt_drvCreate(idx, &prm) != 0) {
        LOG_ERROR("Capt_drvCreate err!!!");
        return -1;
    }
    // Stored only after the driver has succeeded, so a failed creation leaves the port at 0 and a
    // later call tries again.
    Capt_drvGetPort(idx, &obj->uiOutPort);
    LOG_INFO("uiObjIdx %d uiOutPort 0x%x", idx, obj->uiOutPort);
    obj->uiObjIdx = idx;
    obj->outCount = 0;
    obj->taskId = System_commonMakeTskID(SYSTEM_MOD_ID_CAPT, idx);
    return 0;
}

i32 CAPT_moduleDelete()
{
    return 0;
}

// The handle receives copies of the port and task id; created before CAPT_moduleCreate has run, it
// would keep the empty values.
i32 CAPT_askCreateChan(u32 idx, CAPT_CHAN_HANDLE **handle)
{
    if (!handle) {
        LOG_ERROR("Obj Handle is NULL !!!");
        return -1;
    }
    CAPT_OBJ_PRM *obj = findObject(idx);
    if (!obj) {
        LOG_ERROR("!!!");
        return -1;
    }
    // Setting and testing in one step lets just one of two simultaneous callers through.
    if (u32 isCreated = obj->isOutCreated.exchange(1)) {
        LOG_ERROR("Capt Out Chn Had Been Created , Out Cnt %d !!!", isCreated);
        return -1;
    }
    auto *created = dsp::allocRecord<CAPT_CHAN_HANDLE>("Capt");
    if (!created) {
        LOG_ERROR("Capt Obj Create Out Chn Failed !!!");
        // Gives the claim back; otherwise the object could never hand out a handle after one
        // failed allocation.
        obj->isOutCreated = 0;
        return -1;
    }
    *created = {.outIdx = 0,
                .usbCam = obj->isUsbCam,
                .outport = obj->uiOutPort,
                .module = obj->taskId,
                .GetBlit = Capt_opGetBlit,
                .PutBlit = Capt_opPutBlit,
                .BindBlit = nullptr,
                .SetBlitPrm = Capt_opSetBlitPrm,
                .GetBlitPrm = nullptr};
    obj->outCount++;
    obj->handle = created;
    *handle = created;
    return 0;
}

i32 Capt_opGetBlit(CAPT_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    if (!isUsable(handle, frame))
        return -1;
    if (Capt_drvGetBuffer(channelOf(handle), frame) != 0) {
        LOG_ERROR("!!!");
        return -1;
    }
    return 0;
}

i32 Capt_opPutBlit(CAPT_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    if (!isUsable(handle, frame))
        return -1;
    if (Capt_drvPutBuffer(channelOf(handle), frame) != 0) {
        LOG_ERROR("!!!");
        return -1;
    }
    return 0;
}

// Checks its arguments and binds nothing.
i32 Capt_opBindBlit(CAPT_CHAN_HANDLE *handle, const void *bind)
{
    return isUsable(handle, bind) ? 0 : -1;
}

i32 Capt_opSetBlitPrm(CAPT_CHAN_HANDLE *handle, const CAPT_BLIT_PRM *prm)
{
    if (!isUsable(handle, prm))
        return -1;
    // Unknown commands count as success, so 0 does not prove that a setting took effect.
    if (prm->cmd != CAPT_BLIT_SET_DEPTH)
        return 0;
    if (!prm->data)
        return -1;
    // Passes on the driver's own result, where the two frame operations turn a failure into -1.
    return Capt_drvSetPullOut(channelOf(handle), *prm->data);
}

const char *Capt_tskGetFuncitonList()
{
    return " cap setisp getisp setreg getreg wdr dumpraw light icr lowPower usbcam sensctrl geticr";
}
