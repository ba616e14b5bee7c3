// The rate of decoded pictures: measured, and kept to that of the cameras.
#include "playback/frame_control.h"

#include "platform/clock.h"
#include "platform/log.h"
#include "system/init_para.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "Vdec_frmCtrl");

FRM_CTRL_STATUS g_stVdecFrmCtrlStatus;

namespace {

constexpr u64 usPerSecond = 1'000'000;
constexpr u32 reportWindows = 10;

// Time counts in whole seconds, rounded up only from the last tenth: 50 frames in 1.95 s give 50 /
// 2 = 25. Less than 0.9 s would divide by zero.
u32 perSecond(u32 frames, u64 elapsedUs)
{
    return frames / ((elapsedUs + usPerSecond / 10) / usPerSecond);
}

// Goes word by word, so another thread may see some words cleared and others not yet.
void clear(FRM_CTRL_INFO &info)
{
    for (auto *word : {&info.inited, &info.uiCurFrmCnt, &info.uiFrmTime, &info.uiRealFps,
                       &info.uiSleepTime, &info.uiDebug})
        *word = 0;
}

void setDebug(u32 chan, u32 enable)
{
    if (chan >= FRM_CTRL_MAX_CHN) {
        LOG_ERROR("VDEC FrmCtl %d uiDebug Enable %d !", chan, enable);
        return;
    }
    g_stVdecFrmCtrlStatus.info[chan].uiDebug = enable;
    LOG_INFO("VDEC FrmCtl chn %d uiDebug Enable %d !", chan, enable);
}

constexpr dsp::ShellRow commands[] = {
    {"print", 3, dsp::withWords<setDebug>, "Cmd error !!! Please input \" eg:dspinfo help\" ",
     "dspinfo FrmCtl:print (chn)  (enable)     :    print frmCtl info , eg:dspinfo FrmCtl:print 0 "
     "1\n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .unknown = "Input ERROR !"};

} // namespace

// --- Measuring -----------------------------------------------------------------------------------

void dsp::RateWindow::restart(u64 nowUs)
{
    *this = {};
    since_ = nowUs;
}

bool dsp::RateWindow::update(u64 nowUs, u32 outRate)
{
    if (nowUs < since_) { // somebody has set the clock
        LOG_DEBUG("Vdec Drv Ctrl Time Is Error,<%llu %llu> !!!", nowUs, since_);
        // The window starts over at the new time but keeps the frames counted so far.
        since_ = nowUs;
    }
    u64 elapsed = nowUs - since_;
    if (elapsed < usPerSecond)
        return false;
    measured_ = perSecond(frames_, elapsed);
    frames_ = 0;
    since_ = nowUs;
    // This also zeroes the accumulators, so each window begins with a kept picture.
    skip_ = {.inRate = i32(measured_), .outRate = i32(outRate)};
    reportUs_ += elapsed;
    // Remains true at each further window until takeDelivered resets the count.
    return ++windows_ >= reportWindows;
}

// Call it only after update has closed a window: without the time gathered there, perSecond would
// divide by zero.
u32 dsp::RateWindow::takeDelivered()
{
    u32 rate = perSecond(kept_, reportUs_);
    kept_ = windows_ = 0;
    reportUs_ = 0;
    return rate;
}

// --- Deciding ------------------------------------------------------------------------------------

i32 Utils_doSkipFrame(SKIP_CONTEXT *ctx)
{
    if (ctx->resetFlag) {
        ctx->period = ctx->inRate * ctx->outRate;
        ctx->resetFlag = ctx->keptAcc = ctx->seenAcc = 0;
    } else if (ctx->keptAcc > ctx->seenAcc) {
        ctx->seenAcc += ctx->outRate;
        return 0;
    } else if (ctx->keptAcc == ctx->period) {
        ctx->keptAcc = ctx->seenAcc = 0;
    }
    ctx->keptAcc += ctx->inRate;
    ctx->seenAcc += ctx->outRate;
    return -1;
}

// Hands out a pointer into the global table, which the caller does not own. A second call for the
// same channel clears its record.
i32 FrmCtrl_drvInit(u32 chan, FRM_CTRL_INFO **out)
{
    if (chan >= FRM_CTRL_MAX_CHN || !out)
        return -1;
    FRM_CTRL_INFO &info = g_stVdecFrmCtrlStatus.info[chan];
    clear(info);
    info.inited = 1;
    g_stVdecFrmCtrlStatus.initCnt++;
    *out = &info;
    return 0;
}

i32 FrmCtrl_drvDelete(FRM_CTRL_INFO **rec)
{
    if (!rec || !*rec)
        return -1;
    clear(**rec);
    *rec = nullptr;
    return 0;
}

i32 FrmCtrl_drvCtrlProc(FRM_CTRL_INFO **rec, u32, u32 measuredFps, u32 *skip)
{
    if (!rec || !*rec)
        return -1;
    FRM_CTRL_INFO &info = **rec;
    // The camera rate stands in for a stream rate or a measurement that is still 0. At 25, a
    // stream of 26 has nothing to spare and one of 27 has; the waiting time is then left as it
    // was.
    u32 standard = dsp::cameraFrameRate();
    u32 cur = measuredFps ? measuredFps : standard;
    u32 real = info.uiRealFps ? info.uiRealFps.load() : standard;
    *skip = real > standard + 1;
    if (*skip)
        return 0;

    // How long a feeder should wait, so that it neither runs ahead nor falls behind.
    u32 state = 3;
    // Roughly the difference between the two picture intervals: cur 30 and real 25 give 1000 * 5 /
    // 750 + 1 = 7 ms. When no branch applies, state 3, the last wait stays.
    if (cur > real + 2) {
        state = 0;
        info.uiSleepTime = 1000 * (cur - real) / (real * cur) + 1;
    } else if (cur <= real * 3 / 4) {
        state = 2;
        info.uiSleepTime = 0;
    } else if (cur + 2 < real) {
        state = 1;
        info.uiSleepTime = 1000 * (real - cur) / (real * cur) - 1;
    }
    if (info.uiDebug == 1)
        LOG_WARN("%d. uiCurFrmCnt %d uiRealFps %d pstFrmCtrlInfo->uiSleepTime %d !!!", state, cur,
                 real, info.uiSleepTime.load());
    return 0;
}

// The second word tells how to read the first: {25, 25} sets the stream's rate to 25, {25, 1}
// stores a count and a time. Blocks the caller for 10 ms on top of the wait, so 17 ms for a wait
// of 7.
i32 FrmCtrl_drvSetFrmInfo(FRM_CTRL_INFO **rec, const u32 pair[2])
{
    constexpr u32 pauseMs = 10;
    constexpr u32 wholeSecond = 24; // beyond this the pair tells the stream's rate
    if (!rec || !*rec || !pair)
        return -1;
    FRM_CTRL_INFO &info = **rec;
    bool isRate = pair[1] > wholeSecond;
    if (isRate)
        info.uiRealFps = pair[0];
    info.uiCurFrmCnt = isRate ? 0 : pair[0];
    info.uiFrmTime = isRate ? 0 : pair[1];
    SAL_msleep(info.uiSleepTime + pauseMs);
    return 0;
}

// A missing record answers the same as debugging switched off.
i32 FrmCtrl_drvOpenDebug(FRM_CTRL_INFO **rec)
{
    return rec && *rec && (*rec)->uiDebug == 1 ? 0 : -1;
}

// --- Debug commands ------------------------------------------------------------------------------

i32 FrmCtrl_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void FrmCtrl_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *FrmCtrl_tskGetFuncitonList()
{
    return "  FrmCtl print ";
}
