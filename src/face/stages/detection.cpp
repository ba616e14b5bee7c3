#include "face/stages/detection.h"

#include "face/dfr_hal.h"
#include "face/dfr_match.h"
#include "face/stages/pacing.h"
#include "face/stages/result_pictures.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/status.h"
#include "system/callback.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

using dsp::elapsed;
using dsp::setText;

constexpr u32 mostFailures = 130; // that the engine may have

DFR_DRV &driver()
{
    return *Dfr_drvGetDrvInfo();
}

// --- Submission ----------------------------------------------------------------------------------

/** Decides whether the engine gets the pictures of both cameras, and who pairs their faces. */
void chooseCameras(DfrBuffer &buf)
{
    DFR_MOMENT &moment = buf.moment;
    moment.fdSingle = 1;
    if (buf.prop.camNum == 1)
        return;
    const bool isPairing = moment.needBm && !buf.prop.isNight;
    Dfr_CablicEngControl(isPairing);
    moment.fdSingle = !moment.needBm;
}

void watchEngine(u32 failures)
{
    if (failures <= mostFailures)
        return;
    LOG_ERROR("err over 130 frames send failed reboot device! sendfailcnt %u", failures);
    driver().step[DFR_THREAD_MAIN] = "mainTryToReboot";
    DSP_CB_INFO info = {};
    info.type = STREAM_ELEMENT_REBOOT_REQUEST;
    SystemPrm_cbFunProc(&info, nullptr, 0);
}

/** Nobody has been found in a moment that took a turn of recognition: the next one gets it. */
void giveTurnBack(const DfrBuffer &buf)
{
    if (buf.prop.insertFrm || !buf.moment.needBm)
        return;
    std::lock_guard guard(driver().lock);
    u32 &count = driver().pacing.bmCount;
    if (count > 0)
        count--;
}

void findFaces(DfrBuffer &buf)
{
    DFR_DRV &drv = driver();
    auto &step = drv.step[DFR_THREAD_MAIN];
    const DFR_MOMENT &moment = buf.moment;
    setText(buf, DFR_TEXT_DETECT, "ToEngineThread");
    buf.times[DFR_TIME_MAIN] = elapsed(buf);
    chooseCameras(buf);
    watchEngine(drv.sendfailcnt);
    Dfr_drvSaveYuv(&buf);

    step = "mainTryToCallProcess";
    const DfrHalProcPrm prm = {0, 0, DFR_PROC_LIVE, &buf};
    if (DfrHal_Process(&prm, 0) != 0) {
        LOG_ERROR("-----Dfr main process fail ");
        step = "failToEmpty";
        setText(buf, DFR_TEXT_DETECT, "ToCallbackThread_MBUSY");
        drv.sendfailcnt++;
    }
    drv.qsFilted = moment.qsFilted;
    drv.needBm = moment.needBm;
    drv.bmNum = moment.bmNum;
    if (moment.bmNum == 0) {
        giveTurnBack(buf);
    } else {
        step = "mainProcessPutBm";
        setText(buf, DFR_TEXT_HOLDER, "ToBmThread");
        if (dsp::passOn(drv.BmThQue, buf) != 0)
            LOG_ERROR("main put to emptyQue error");
    }
    u32 once = DFR_RUN_ONCE; // unless the host has started anew meanwhile
    drv.runStatus.compare_exchange_strong(once, DFR_RUN_STOPPED);
    step = "mainProcessFinished";
}

// --- Results -------------------------------------------------------------------------------------

void showProgress(DfrBuffer &buf)
{
    constexpr u32 detection = 0;
    u32 users;
    {
        std::lock_guard guard(buf.lock);
        users = buf.users;
    }
    for (DFR_TEXT text : {DFR_TEXT_DETECT, DFR_TEXT_HOLDER})
        setText(buf, text, "cbFdThr%d_%d_%d", detection, users, buf.moment.needBm);
}

void sendFaces(DfrBuffer &buf, DFR_FD_RESULT &record)
{
    showProgress(buf);
    buf.times[DFR_TIME_FDWHOLE] = elapsed(buf);
    Dfr_drvFdTransInfo(&buf, &record);
    record.pictureId = buf.moment.pictureId;
    DSP_CB_INFO info = {};
    info.type = STREAM_ELEMENT_FD_RESULT;
    SystemPrm_cbFunProc(&info, &record, sizeof(record));
    buf.times[DFR_TIME_FDAPP] = elapsed(buf);
    Dfr_drvUpdateInfo(0, &buf, 0);
    if (buf.moment.bmNum == 0)
        for (DFR_TEXT text : {DFR_TEXT_DETECT, DFR_TEXT_HOLDER})
            setText(buf, text, "fdToStatusThread");
}

} // namespace

void *Dfr_drvMainFdThread(void *)
{
    ENTER_THREAD("Dfr_drvMainFdThread");
    DFR_DRV &drv = driver();
    for (;;) {
        drv.step[DFR_THREAD_MAIN] = "mainTryToGetDfrBuffer";
        DfrBuffer *buf = dsp::awaitNewest(drv.MainThQue, "notDetBackToEmpyt");
        if (!buf) {
            LOG_WARN("get MainThQue buffer error");
            continue;
        }
        if (drv.runStatus != DFR_RUN_STOPPED)
            findFaces(*buf);
        dsp::release(*buf);
        g_stDspStatus.mallocsz = SAL_memTotalLen();
    }
}

void *Dfr_drvCallBackFdThread(void *)
{
    ENTER_THREAD("Dfr_drvCallBackFdThread");
    DFR_DRV &drv = driver();
    auto &step = drv.step[DFR_THREAD_CALLBACK];
    DFR_FD_RESULT record = {}; // faces behind the last one keep what they were
    for (;;) {
        step = "callbackTryToGetDfrBuffer";
        DfrBuffer *buf = dsp::awaitNext(drv.CbFdThQue);
        if (!buf)
            continue;
        step = "callbackStartToFunProc";
        sendFaces(*buf, record);
        dsp::release(*buf);
        step = "callbackFunProcFinished";
    }
}

i32 Dfr_drvFdTransInfo(const DfrBuffer *buf, DFR_FD_RESULT *record)
{
    if (!buf || !record) {
        LOG_ERROR("pDfrBuf %p pstIqaRst %p", buf, record);
        return -1;
    }
    const CABLIC_FACE_LIST &list =
        buf->moment.faces[buf->prop.isNight ? DFR_INFRARED : DFR_VISIBLE];
    record->faceNum = list.faceNum;
    for (u32 i = 0; i < list.faceNum; i++) {
        auto &entry = record->faces[i];
        entry.valid = 1;
        entry.face = hostFace(list.faces[i]);
        entry.eyeDist = list.faces[i].eyeDist;
    }
    return 0;
}
