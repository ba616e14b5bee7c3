#include "face/stages/recognition.h"

#include <algorithm>
#include <utility>

#include "face/dfr_hal.h"
#include "face/stages/pacing.h"
#include "face/stages/parallel_work.h"
#include "face/stages/person_record.h"
#include "face/stages/result_pictures.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/callback.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

using dsp::elapsed;
using dsp::setText;

DFR_DRV &driver()
{
    return *Dfr_drvGetDrvInfo();
}

// --- Features ------------------------------------------------------------------------------------

/** Each feature takes a turn of the schedule; one was taken when the moment began. */
void takeTurns(DFR_MOMENT &moment)
{
    const u32 features = moment.bmNum == 1 ? moment.persons[0].featureNum : moment.bmNum;
    std::lock_guard guard(driver().lock);
    DFR_PACING &pacing = driver().pacing;
    moment.bmInterval = pacing.bmInterval;
    pacing.bmCount += features - 1;
    dsp::leaveOutMissed(pacing.bmCount, SAL_getTimeOfJiffies() - pacing.base, pacing.bmInterval);
}

void recognise(DfrBuffer &buf)
{
    DFR_DRV &drv = driver();
    setText(buf, DFR_TEXT_HOLDER, "BMGetQue");
    buf.times[DFR_TIME_BUFF2BM] = elapsed(buf);
    takeTurns(buf.moment);
    dsp::startWork(buf, DFR_WORK_SNAPSHOT);
    dsp::startWork(buf, DFR_WORK_LIVENESS);
    if (buf.prop.hasNoFeature) {
        setText(buf, DFR_TEXT_HOLDER, "BMTo1VNQue");
        for (u32 p = 0; p < buf.moment.bmNum; p++)
            if (Dfr_drvCbBufferTrans(drv.Cb1vNThQue, &buf, p) != 0)
                LOG_WARN("buffer status error occur");
        return;
    }
    const DfrHalProcPrm prm = {0, 0, DFR_PROC_FEATURE, &buf};
    if (DfrHal_Process(&prm, 0) != 0) {
        LOG_ERROR("-----Dfr bm process fail ");
        setText(buf, DFR_TEXT_HOLDER, "BMToEmptyQue");
        drv.sendfailcnt++;
    }
}

// --- Results -------------------------------------------------------------------------------------

struct Progress {
    u32 users;
    u32 engPerson;
};

Progress progressOf(DfrBuffer &buf)
{
    std::lock_guard guard(buf.lock);
    return {buf.users, buf.moment.engPerson};
}

void showProgress(DfrBuffer &buf, u32 p)
{
    constexpr u32 recognition = 1;
    const auto [users, engPerson] = progressOf(buf);
    for (DFR_TEXT text : {DFR_TEXT_1VN, DFR_TEXT_HOLDER})
        setText(buf, text, "cb1vNThr%u_%d_%d_%d_%d_%d_%d_%d", buf.frameId, buf.prop.isNight,
                recognition, users, buf.moment.needBm, p, engPerson, buf.moment.bmNum);
}

void logResult(DfrBuffer &buf, u32 p)
{
    const DFR_1VN_RESULT &r = buf.moment.results[p];
    if (buf.prop.drvLog[DFR_DRV_LOG_RESULT])
        LOG_INFO("1vn result topsim %f id %d live %d_%f_%d_0x%x face %d_%d mask %d depth %f "
                 "eyedis %f ret 0x%x",
                 r.topSimilarity, r.topId, r.liveness, r.livenessScore, buf.prop.solidType,
                 r.oldLiveness, p, r.personNum, r.mask, r.faceDistance, r.eye_distance, r.code);
    if (buf.prop.drvLog[DFR_DRV_LOG_STATE] == 1)
        LOG_INFO("bmRusultType = %d liveRusult = %u procState %u", r.code, r.liveness,
                 progressOf(buf).users);
}

void countWhole(u32 milliseconds)
{
    std::lock_guard guard(driver().lock);
    driver().statistics.sum[DFR_TIME_WHOLE] += milliseconds;
    driver().statistics.count[DFR_TIME_WHOLE]++;
}

void sendPerson(DfrBuffer &buf, u32 p)
{
    DFR_MOMENT &moment = buf.moment;
    DFR_1VN_RESULT &record = moment.results[p];
    if (i32 status = Dfr_drv1VNTransInfo(&buf, p))
        LOG_ERROR("1VNTransInfo error ,ret:%u ", status);
    record.personIndex = p;
    record.personNum = moment.bmNum;
    record.frameId = buf.frameId;
    moment.times[p].callback = elapsed(buf);
    logResult(buf, p);
    const u32 whole = buf.times[DFR_TIME_WHOLE] = elapsed(buf);
    countWhole(whole);
    record.pictureId = moment.pictureId;
    Dfr_drvSaveFrame(&buf, p);

    DSP_CB_INFO info = {};
    info.type = STREAM_ELEMENT_FR_RESULT;
    SystemPrm_cbFunProc(&info, &record, sizeof(record));
    SAL_allocMemFree(std::exchange(record.facePicture, {}).data);
    {
        std::lock_guard guard(driver().lock);
        driver().lastResult = record;
    }
    buf.times[DFR_TIME_1VNBACK] = elapsed(buf);
    Dfr_drvUpdateInfo(1, &buf, p);
}

/** Tells a person to the host once all of his features have come. */
void takeDelivery(DfrBuffer &buf, u32 p)
{
    auto &step = driver().step[DFR_THREAD_CALLBACK_1VN];
    step = "callbackStartToFunProc";
    showProgress(buf, p);
    DFR_BM_PERSON &person = buf.moment.persons[p];
    if (++person.received < person.featureNum)
        return;
    step = "callbackWaitEncParallel";
    dsp::awaitWork(buf, DFR_WORK_SNAPSHOT, p);
    step = "callbackWaitParallel";
    dsp::awaitWork(buf, DFR_WORK_LIVENESS, p);
    step = "callbackProcess";
    sendPerson(buf, p);
    setText(buf, DFR_TEXT_HOLDER, "1vNToStatusThread");
    step = "callbackFunProcFinished";
}

} // namespace

void *Dfr_drvBmThread(void *)
{
    ENTER_THREAD("Dfr_drvBmThread");
    auto &step = driver().step[DFR_THREAD_BM];
    for (;;) {
        step = "bmStart";
        DfrBuffer *buf = dsp::awaitNewest(driver().BmThQue, "BMToEmptyQue");
        if (!buf) {
            LOG_WARN("get BmThQue buffer error");
            continue;
        }
        step = "bmGet";
        recognise(*buf);
        dsp::release(*buf);
        step = "bmStop";
    }
}

void *Dfr_drvCallBack1vNThread(void *)
{
    ENTER_THREAD("Dfr_drvCallBack1vNThread");
    for (;;) {
        driver().step[DFR_THREAD_CALLBACK_1VN] = "callbackTryToGetDfrBuffer";
        u32 word = 0;
        if (SAL_queGet(driver().Cb1vNThQue, &word, SAL_WAIT_FOREVER) != 0)
            continue;
        const auto [buf, person] = *reinterpret_cast<DFR_DELIVERY *>(word);
        takeDelivery(*buf, person);
        dsp::release(*buf);
    }
}
