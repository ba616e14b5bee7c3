#include "face/stages/pacing.h"

#include "face/stages/frames.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr u32 retryPause = 10;            // milliseconds
constexpr u32 statisticsLength = 100'000; // moments
constexpr u32 rateLength = 25;            // results

DFR_DRV &driver()
{
    return *Dfr_drvGetDrvInfo();
}

// --- Moments -------------------------------------------------------------------------------------

/** Milliseconds until the next moment. */
u32 timeLeft(DFR_DRV &drv)
{
    std::lock_guard guard(drv.lock);
    DFR_PACING &pacing = drv.pacing;
    const u64 now = SAL_getTimeOfJiffies();
    dsp::leaveOutMissed(pacing.fdCount, now - pacing.base, pacing.fdInterval);
    const u64 due = pacing.base + pacing.fdCount * pacing.fdInterval;
    return now < due ? due - now : 0;
}

/** Begins the next moment if it is due. Returns how long to wait until the next call. */
u32 beginMoment(DFR_DRV &drv)
{
    auto &step = drv.step[DFR_THREAD_STATUS];
    if (u32 pause = timeLeft(drv))
        return pause;
    step = "statusTryToGetDfrBuffer";
    DfrBuffer *buf = dsp::takeFree();
    if (!buf)
        return retryPause;
    step = "statusTryToCopyYuv";
    Dfr_drvFramePut(*buf);
    if (Dfr_drvFrameCopy(*buf) != 0) {
        dsp::release(*buf);
        return retryPause; // for the same moment
    }
    buf->times[DFR_TIME_COPY] = dsp::elapsed(*buf);
    for (DFR_TEXT text : {DFR_TEXT_HOLDER, DFR_TEXT_COPY})
        dsp::setText(*buf, text, "ToMainThread");
    step = "statusSendDfrbufferToMain";
    dsp::passOn(drv.MainThQue, *buf);
    dsp::release(*buf);
    std::lock_guard guard(drv.lock);
    drv.pacing.fdCount++;
    return 0;
}

// --- Statistics ----------------------------------------------------------------------------------

constexpr DFR_TIME countedTimes[] = {
    DFR_TIME_COPY, DFR_TIME_MAIN,    DFR_TIME_TRK,   DFR_TIME_LM,
    DFR_TIME_BACK, DFR_TIME_FDWHOLE, DFR_TIME_FDAPP, DFR_TIME_BUFF2BM,
};

void countTimes(DFR_DRV &drv, const DfrBuffer &buf)
{
    std::lock_guard guard(drv.lock);
    DFR_STATISTICS &statistics = drv.statistics;
    if (statistics.sendCnt % statisticsLength == 0)
        statistics = {.sendCnt = statistics.sendCnt, .sum = {}, .count = {}};
    statistics.sendCnt++;
    for (DFR_TIME time : countedTimes) {
        statistics.sum[time] += buf.times[time];
        statistics.count[time] += buf.times[time] != 0;
    }
}

/** How often results of a kind come. */
struct ResultRate {
    u64 last;
    u64 interval; // between the last two
    u64 sum;
    u32 count;

    float fps() const { return sum ? count * 1000.0F / sum : 0; }
};

ResultRate countResult(u32 kind, const DfrBuffer &buf)
{
    static ResultRate rates[2];
    std::lock_guard guard(driver().lock);
    ResultRate &rate = rates[kind];
    const u64 now = SAL_getTimeOfJiffies();
    rate.interval = rate.last == 0 ? buf.times[DFR_TIME_BACK].load() : now - rate.last;
    rate.last = now;
    rate.sum += rate.interval;
    rate.count++;
    const ResultRate result = rate;
    if (rate.count == rateLength)
        rate.sum = rate.count = 0;
    return result;
}

/** From one step to the next; 0 when one of them has been left out. */
u64 between(u32 earlier, u32 later)
{
    return later > earlier ? later - earlier : 0;
}

void logFaces(const DfrBuffer &buf, const ResultRate &rate)
{
    const auto &t = buf.times;
    LOG_INFO("frmId %u (fdSingle %u get %llu copy %llu buff2mainThr %llu trk %llu LM %llu fdwhole "
             "%llu fdAppfunc %llu) fd time since the last time %llu ms-%llu ms,%f fps,total %llu "
             "cnt %u",
             buf.frameId, buf.moment.fdSingle, u64(t[DFR_TIME_GET]),
             between(t[DFR_TIME_GET], t[DFR_TIME_COPY]),
             between(t[DFR_TIME_COPY], t[DFR_TIME_MAIN]),
             between(t[DFR_TIME_MAIN], t[DFR_TIME_TRK]), between(t[DFR_TIME_TRK], t[DFR_TIME_LM]),
             u64(t[DFR_TIME_FDWHOLE]), between(t[DFR_TIME_FDWHOLE], t[DFR_TIME_FDAPP]),
             rate.interval, buf.moment.start, rate.fps(), rate.sum, rate.count);
}

void logPerson(const DfrBuffer &buf, u32 person, const ResultRate &rate)
{
    const auto &t = buf.times;
    const DFR_PERSON_TIMES &p = buf.moment.times[person];
    LOG_INFO(
        "frmId %u people %d/%d get %llu copy %llu buff2mainThr %llu trk %llu LM %llu back "
        "%llu fdBuf2CBThr %llu fdApp %llu buff2bmThr %llu (BM %lld %lld s1vNbuf2cbThr %llu "
        "live %lld depth %lld ENC %lld WHOLE %lld 1VN2APPfunc %llu 1VNBack %llu) 1vN time "
        "since the last time %llu ms %f fps total %llu cnt %u",
        buf.frameId, person + 1, buf.moment.bmNum, u64(t[DFR_TIME_GET]),
        between(t[DFR_TIME_GET], t[DFR_TIME_COPY]), between(t[DFR_TIME_COPY], t[DFR_TIME_MAIN]),
        between(t[DFR_TIME_MAIN], t[DFR_TIME_TRK]), between(t[DFR_TIME_TRK], t[DFR_TIME_LM]),
        between(t[DFR_TIME_LM], t[DFR_TIME_BACK]), between(t[DFR_TIME_BACK], t[DFR_TIME_FDWHOLE]),
        between(t[DFR_TIME_FDWHOLE], t[DFR_TIME_FDAPP]),
        between(t[DFR_TIME_BACK], t[DFR_TIME_BUFF2BM]), between(t[DFR_TIME_BUFF2BM], p.bmStart),
        between(p.bmStart, p.bmEnd), between(p.bmEnd, p.callback), between(p.liveStart, p.liveEnd),
        between(p.depthStart, p.depthEnd), between(p.encStart, p.encEnd), u64(t[DFR_TIME_WHOLE]),
        between(t[DFR_TIME_WHOLE], t[DFR_TIME_1VNBACK]), u64(t[DFR_TIME_1VNBACK]), rate.interval,
        rate.fps(), rate.sum, rate.count);
}

} // namespace

void *Dfr_drvStatusThread(void *)
{
    ENTER_THREAD("Dfr_drvStatusThread");
    DFR_DRV &drv = driver();
    u32 pause = 0;
    while (drv.statusThread.turn(pause)) {
        drv.step[DFR_THREAD_STATUS] = "statusTryToCheckCeva";
        if (drv.runStatus != DFR_RUN_STOPPED) {
            pause = beginMoment(drv);
            continue;
        }
        drv.step[DFR_THREAD_STATUS] = "statusProcessCevaFinished";
        pause = SAL_WAIT_FOREVER; // until the next start
    }
    return nullptr;
}

i32 Dfr_drvCbBufferTrans(SAL_QUE *que, DfrBuffer *buf, u32 person)
{
    if (!que || !buf) {
        LOG_ERROR("Input pQue %p or dfrbuffer %p error ", que, buf);
        return -1;
    }
    DFR_DRV &drv = driver();
    countTimes(drv, *buf);
    const i32 result = que == drv.Cb1vNThQue ? dsp::deliver(*buf, person) : dsp::passOn(que, *buf);
    if (result != 0)
        LOG_ERROR("quePut error que %p-buf %p (cb%p,1vn%p,em%p,ma%p) line %s", que, buf,
                  drv.CbFdThQue, drv.Cb1vNThQue, drv.pstEmptyQue, drv.MainThQue,
                  dsp::getText(*buf, DFR_TEXT_HOLDER).data());
    return result;
}

i32 Dfr_drvUpdateInfo(u32 kind, DfrBuffer *buf, u32 person)
{
    const ResultRate rate = countResult(kind, *buf);
    if (buf->prop.drvLog[DFR_DRV_LOG_TIMES] != 1)
        return 0;
    if (kind == 0)
        logFaces(*buf, rate);
    else
        logPerson(*buf, person, rate);
    return 0;
}

i32 Dfr_drvBmIntervalCalc(u64 *interval)
{
    constexpr u32 spareMoments = 4; // that recognition may be late
    if (!interval)
        return -1;
    DFR_DRV &drv = driver();
    std::lock_guard guard(drv.lock);
    const DFR_PACING &pacing = drv.pacing;
    const u64 due = pacing.base + (pacing.bmCount + spareMoments) * pacing.bmInterval;
    if (drv.runStatus != DFR_RUN_ALL || SAL_getTimeOfJiffies() >= due)
        *interval = pacing.bmInterval;
    return 0;
}

i32 Dfr_drvBmCntIncrease()
{
    std::lock_guard guard(driver().lock);
    driver().pacing.bmCount++;
    return 0;
}
