#include "display/disp_thread.h"

#include "display/disp_eif_drv.h"
#include "display/output/disp_draw_drv.h"
#include "display/retry_pause.h"
#include "display/sources/disp_dec_drv.h"
#include "display/sources/disp_dup_drv.h"
#include "platform/clock.h"
#include "platform/thread.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

namespace {

// Pauses between two turns, in milliseconds.
constexpr u32 pauseWithoutFaces = 30;
constexpr u32 pauseInFusion = 5;
constexpr u32 pauseWithoutPicture = 10; // lets commands in, too

i32 showLive(DISP_CHN &chn)
{
    switch (chn.stInModule.createFlags) {
    case DUP_OPS_FLAG_BOUND:
        return Disp_drvNormalBindProcessDup(&chn);
    case DUP_OPS_FLAG_QUE:
        return Disp_drvNormalQueueProcessDup(&chn);
    case DUP_OPS_FLAG_COPY:
        return Disp_drvNormalCpyProcessDup(&chn);
    default:
        return 0;
    }
}

/** One picture of whatever the channel has: 0, -1 or DUP_NOTHING_YET. */
i32 showSource(DISP_CHN &chn)
{
    const DISP_IN_MODULE &source = chn.stInModule;
    if (source.started && source.modId == SYSTEM_MOD_ID_VDEC)
        return Disp_drvModeProcessVdec(&chn);
    return source.started && source.modId == SYSTEM_MOD_ID_DUP ? showLive(chn) : 0;
}

/** What a thread remembers of its last turns. */
struct Turns {
    dsp::RetryPause retry;
    bool isSilent = false; // the last one has waited for a camera in vain
};

/** Shows one picture. Answers the pause until the next; `facePause` is the board's. */
u32 showNext(DISP_CHN &chn, u32 facePause, Turns &turns)
{
    // Commands need the lock that the wait for a silent camera would keep from them.
    if (turns.isSilent && g_stDispCommon.commandCnt)
        return pauseWithoutPicture;
    {
        std::lock_guard guard(chn.chnMutexHdl);
        const i32 result = showSource(chn);
        turns.isSilent = result == DUP_NOTHING_YET && chn.stInModule.modId == SYSTEM_MOD_ID_DUP;
        if (result < 0)
            return turns.retry.next();
        turns.retry.reset();
        if (result == DUP_NOTHING_YET)
            return pauseWithoutPicture;
        if (Disp_drvDrawAIContent(&chn) != 0)
            LOG_DEBUG("Disp_drvDrawAIContent warning !");
    }
    if (dsp::hasFastFusion() && Disp_drvEifIsStarted(&chn) == 0)
        return pauseInFusion;
    return chn.faceNum ? facePause : pauseWithoutFaces;
}

} // namespace

void *Disp_drvThrMain(void *arg)
{
    auto &chn = *static_cast<DISP_CHN *>(arg);
    const u32 facePause = BoardTypeParse_DispSleepTime();
    LOG_INFO("VoDev %d VoChn %d %s Create，sleep time %d !", chn.voDev, chn.uiChan, __func__,
             facePause);
    ENTER_THREAD("Disp_drvThrMain");
    Turns turns;
    for (u32 pause = 0; chn.thread.turn(pause);)
        pause = showNext(chn, facePause, turns);
    return nullptr;
}

i32 Disp_drvCalFps(DISP_CHN *chn)
{
    if (!chn) {
        LOG_ERROR("pDispChn is NULL!!!");
        return -1;
    }
    constexpr u32 shortestWindow = 100; // milliseconds
    u32 now = SysHal_drvGettime();
    u32 elapsed = now - chn->fpsStartTime;
    chn->fpsFrmCnt++;
    if (elapsed >= shortestWindow) {
        chn->fps = 1000 * chn->fpsFrmCnt / elapsed;
        chn->fpsFrmCnt = 0;
        chn->fpsStartTime = now;
    }
    chn->totalFrmCnt++;
    return 0;
}
