#include "face/stages/pipeline.h"

#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"
#include "face/dfr_shut_down.h"
#include "face/stages/detection.h"
#include "face/stages/liveness.h"
#include "face/stages/pacing.h"
#include "face/stages/recognition.h"
#include "face/stages/snapshot.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/text.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr u32 snapshotSize = 512 * 1024;
constexpr DFR_SIZE helmetSize = {32, 32};

constexpr struct {
    SAL_QUE *DFR_DRV::*queue;
    u32 depth;
} queues[] = {
    {&DFR_DRV::pstEmptyQue, DFR_BUFFER_NUM},
    {&DFR_DRV::MainThQue, DFR_BUFFER_NUM},
    {&DFR_DRV::CbFdThQue, DFR_BUFFER_NUM},
    {&DFR_DRV::BmThQue, DFR_BUFFER_NUM},
    {&DFR_DRV::pstEncParallelThQue, DFR_BUFFER_NUM},
    {&DFR_DRV::pstParallelThQue, DFR_BUFFER_NUM},
    {&DFR_DRV::Cb1vNThQue, DFR_BUFFER_NUM *DFR_DELIVERY_MAX},
};

/** By DFR_THREAD, in the order of their creation. */
constexpr SAL_THR_ENTRY entries[DFR_THREAD_NUM] = {
    Dfr_drvMainFdThread, Dfr_drvStatusThread,   Dfr_drvCallBackFdThread, Dfr_drvCallBack1vNThread,
    Dfr_drvBmThread,     Dfr_drvParallelThread, Dfr_drvEncThread,
};
pthread_t threads[DFR_THREAD_NUM];

/** A debugger finds them in this order. */
constexpr DFR_THREAD remembered[] = {DFR_THREAD_MAIN, DFR_THREAD_CALLBACK, DFR_THREAD_STATUS,
                                     DFR_THREAD_CALLBACK_1VN, DFR_THREAD_BM};

void describe(DfrBuffer &buf, DFR_FRAME frame, const DFR_SIZE &size, DFR_ALLOC_TYPE type,
              const char *name)
{
    dsp::copyText(buf.stBufPrms[frame].name, "Dfr");
    if (DfrHal_PhyAllocBuf(&buf.stBufPrms[frame], &size, type) == 0)
        return;
    LOG_ERROR("%s DFR_ALLOC_COM error i %d", name, buf.bufIdx);
    dsp::endInFailure();
}

/** Only what the cameras don't lend has memory of its own. */
void describeFrames(const DFR_DRV &drv, DfrBuffer &buf)
{
    describe(buf, VIS_BASE, drv.baseSize, DFR_ALLOC_LENT, "VIS_BASE");
    describe(buf, VIS_MID, drv.visibleSize, DFR_ALLOC_LENT, "VIS_MID");
    describe(buf, VIS_LIVE, drv.visibleSize, DFR_ALLOC_LENT, "VIS_LIVE");
    describe(buf, VIS_HELMET, helmetSize, DFR_ALLOC_MEDIA, "VIS_HELMET");
    if (drv.pstCurInProp.camNum < DFR_CAMERA_NUM)
        return;
    describe(buf, NIR_BASE, drv.baseSize, DFR_ALLOC_LENT, "NIR_BASE");
    if (dsp::onlyDetectsFaces())
        return;
    describe(buf, NIR_LIVE, drv.infraredSize, DFR_ALLOC_LENT, "NIR_LIVE");
    if (dsp::recognisesInFullSize())
        describe(buf, NIR_MID, drv.infraredSize, DFR_ALLOC_LENT, "NIR_MID");
    else
        describe(buf, NIR_MID, drv.visibleSize, DFR_ALLOC_MEDIA, "NIR_MID");
}

void makeRoom(DFR_JPEG &picture, const char *owner, const char *failure)
{
    picture = {snapshotSize, static_cast<u8 *>(SAL_memAlloc(snapshotSize, owner))};
    if (picture.data)
        return;
    LOG_ERROR(failure, snapshotSize);
    dsp::endInFailure();
}

i32 createThread(u32 index)
{
    if (index != DFR_THREAD_STATUS)
        return SAL_thrCreate(&threads[index], entries[index], dsp::middlePriority(), 0, nullptr);
    const auto create = [](pthread_t *thread, SAL_THR_ENTRY entry, u32 priority, u32 stackSize,
                           void *arg) {
        const i32 result = SAL_thrCreate(thread, entry, priority, stackSize, arg);
        threads[DFR_THREAD_STATUS] = *thread;
        return result;
    };
    return Dfr_drvGetDrvInfo()->statusThread.start(entries[index], nullptr, {.create = create});
}

} // namespace

void Dfr_drvBufQueInit()
{
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    for (const auto &[queue, depth] : queues) {
        if (SAL_queCreate(&(drv.*queue), depth) != 0) {
            LOG_ERROR("!!!");
            dsp::endInFailure();
        }
    }
    for (u32 i = 0; i < DFR_BUFFER_NUM; i++) {
        DfrBuffer &buf = g_dfrBuffers[i];
        buf.bufIdx = i;
        describeFrames(drv, buf);
        if (!dsp::onlyDetectsFaces()) {
            makeRoom(buf.snapshot[DFR_VISIBLE], "Dfr_wl_jpg",
                     "alloc dfr jpeg buffer failed size %d!!!");
            if (drv.pstCurInProp.camNum == DFR_CAMERA_NUM)
                makeRoom(buf.snapshot[DFR_INFRARED], "Dfr_ir_jpg",
                         "alloc dfr ir jpeg buffer failed size %d!!!");
        }
        SAL_quePut(drv.pstEmptyQue, reinterpret_cast<u32>(&buf), SAL_NO_WAIT);
        LOG_INFO("i %d stBufPrms[VIS_BASE].yPhy 0x%x", i, buf.stBufPrms[VIS_BASE].phyAddr[0]);
    }
}

i32 dsp::startFaceThreads()
{
    static u32 started;
    for (; started < DFR_THREAD_NUM; started++)
        if (createThread(started) != 0)
            return -1;
    for (DFR_THREAD thread : remembered)
        rememberThread(threads[thread]);
    return 0;
}
