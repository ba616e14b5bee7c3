#include "face/stages/parallel_work.h"

#include <algorithm>

#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

i32 setPending(DfrBuffer *buf, u32 work, bool isPending)
{
    if (!buf) {
        LOG_ERROR("dfrbuffer %p", buf);
        return -1;
    }
    auto &persons =
        buf->isPending[work == DFR_WORK_SNAPSHOT ? DFR_WORK_SNAPSHOT : DFR_WORK_LIVENESS];
    dsp::report(*buf, [&] { std::fill_n(persons, dsp::recordCount(buf->moment), isPending); });
    return 0;
}

} // namespace

i32 Dfr_drvSetParallel(DfrBuffer *buf, u32 work)
{
    return setPending(buf, work, true);
}

i32 Dfr_drvClearParallel(DfrBuffer *buf, u32 work)
{
    return setPending(buf, work, false);
}

namespace dsp {

void startWork(DfrBuffer &buf, DFR_WORK work)
{
    const DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    const bool isSnapshot = work == DFR_WORK_SNAPSHOT;
    Dfr_drvSetParallel(&buf, work);
    if (passOn(isSnapshot ? drv.pstEncParallelThQue : drv.pstParallelThQue, buf) == 0)
        return;
    Dfr_drvClearParallel(&buf, work);
    LOG_ERROR("put to %s error!", isSnapshot ? "pstEncParallelThQue" : "pstParallelThQue");
}

void endWork(DfrBuffer &buf, DFR_WORK work, u32 person)
{
    report(buf, [&] { buf.isPending[work][person] = false; });
}

void awaitWork(DfrBuffer &buf, DFR_WORK work, u32 person)
{
    await(buf, [&] { return !buf.isPending[work][person]; });
}

} // namespace dsp
