#include "face/pictures/bm_debug.h"

#include <cstdio>

#include "platform/clock.h"
#include "platform/file.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_imageBm");

BM_SWITCHES g_bmSwitches;

std::atomic<const char *> dsp::bmStep = "";

namespace {

std::mutex lock; // of all below
BM_STATISTICS statistics;
u64 busyStart;  // of the pictures that have come without a rest, milliseconds
u64 busyBefore; // until then

} // namespace

BM_STATISTICS dsp::bmStatistics()
{
    std::lock_guard guard(lock);
    return statistics;
}

void dsp::countRequest(u32 kind, bool isFirst)
{
    std::lock_guard guard(lock);
    statistics.lastKind = kind;
    if (!isFirst)
        return;
    busyStart = SAL_getTimeOfJiffies();
    busyBefore = statistics.busy;
}

i32 Dfr_imageBmCntUpdate(u32 ok)
{
    std::lock_guard guard(lock);
    statistics.busy = busyBefore + SAL_getTimeOfJiffies() - busyStart;
    statistics.total++;
    (ok ? statistics.succeeded : statistics.failed)++;
    return 0;
}

i32 Dfr_imageUpdateInfo(u64 *bmTime, u32 stage, u32 width, u32 height)
{
    constexpr u32 longestCount = 70; // of an average
    if (stage >= DFR_BM_TIME_MAX) {
        LOG_ERROR("offset(%u) DFR_BM_TIME_MAX(%d)!!!", stage, DFR_BM_TIME_MAX);
        return -1;
    }
    if (!bmTime) {
        LOG_ERROR("bmTime para is null!!!");
        return -1;
    }
    const u64 now = SAL_getTimeOfJiffies();
    bmTime[stage] = stage == 0 ? now : now - bmTime[0];
    const u32 duration = stage < 2 ? bmTime[stage] : bmTime[stage] - bmTime[stage - 1];

    std::lock_guard guard(lock);
    if (stage > 0 && duration > 0) {
        if (statistics.count[stage] > longestCount)
            for (u32 i = 0; i < DFR_BM_TIME_MAX; i++)
                statistics.count[i] = statistics.sum[i] = 0;
        statistics.count[stage]++;
        statistics.sum[stage] += duration;
    }
    statistics.last[stage] = duration;
    // Steps that are left out take no time.
    for (u32 i = stage; i < DFR_BM_TIME_MAX; i++) {
        bmTime[i] = bmTime[stage];
        statistics.size[i] = {width, height};
    }
    return 0;
}

void dsp::saveBmFrame(const BmBufInfo &buf, const SAL_FRAME_BUF &frame, const char *step, u32 turns)
{
    if (!g_bmSwitches.isSaving)
        return;
    char ending[16] = "";
    if (turns > 0)
        snprintf(ending, sizeof(ending), "_%d", turns);
    char path[128];
    snprintf(path, sizeof(path), "%s/DFR_%s_%llu_%u_%d_%d%s.yuv", dataFolder, step,
             u64(i32(buf.pictureId)), buf.sequence, frame.width, frame.height, ending);
    SAL_WriteFileWb(path, frame.virAddr[0], frame.stride[0] * frame.height * 3 / 2);
}
