// How many decoded pictures a second go on to the display: no more than the cameras give. Used by
// the decoder's thread, which first measures how fast they come.
#pragma once

#include <atomic>

#include "dsp/types.h"

/** Spreads what is left out evenly. Cleared, it keeps the next picture. */
struct SKIP_CONTEXT {
    i32 inRate = 0;
    i32 outRate = 0;
    i32 resetFlag = 0;
    i32 keptAcc = 0;
    i32 seenAcc = 0;
    i32 period = 0;
};
static_assert(sizeof(SKIP_CONTEXT) == 24);

struct FRM_CTRL_INFO {
    std::atomic<u32> inited;
    std::atomic<u32> uiCurFrmCnt;
    std::atomic<u32> uiFrmTime;
    std::atomic<u32> uiRealFps;   // of the stream; 0 until somebody has told it
    std::atomic<u32> uiSleepTime; // milliseconds that a feeder should wait for each picture
    std::atomic<u32> uiDebug;     // 1 prints each decision
};

constexpr u32 FRM_CTRL_MAX_CHN = 4;

struct FRM_CTRL_STATUS {
    std::atomic<u32> initCnt;
    FRM_CTRL_INFO info[FRM_CTRL_MAX_CHN];
};

extern "C" {
extern FRM_CTRL_STATUS g_stVdecFrmCtrlStatus;

i32 Utils_doSkipFrame(SKIP_CONTEXT *ctx); // -1 keeps the picture, 0 drops it

i32 FrmCtrl_drvInit(u32 chan, FRM_CTRL_INFO **out);
i32 FrmCtrl_drvDelete(FRM_CTRL_INFO **rec); // kept for its name
/** Whether a stream at this rate has pictures to spare: then *skip is 1. */
i32 FrmCtrl_drvCtrlProc(FRM_CTRL_INFO **rec, u32 frames, u32 measuredFps, u32 *skip);
/** A feeder's count and rate; sleeps as long as it should wait. */
i32 FrmCtrl_drvSetFrmInfo(FRM_CTRL_INFO **rec, const u32 pair[2]);
i32 FrmCtrl_drvOpenDebug(FRM_CTRL_INFO **rec); // 0: each decision is printed; kept for its name

// Debug commands, which the debug shell does not list.
i32 FrmCtrl_drvProcProcess(char *text);   // kept for its name
void FrmCtrl_drvHelpInfo();               // kept for its name
const char *FrmCtrl_tskGetFuncitonList(); // kept for its name
}

namespace dsp {

/** The rate at which pictures come, second by second. */
class RateWindow {
public:
    /** Begins anew. */
    void restart(u64 nowUs);

    void count() { frames_++; }

    /** Closes the window after a second: true once in ten times, when the rate is to be logged. */
    bool update(u64 nowUs, u32 outRate);

    u32 measured() const { return measured_; } // 0 before the first window has closed
    bool keepsNext() { return Utils_doSkipFrame(&skip_) != 0; }

    void countKept() { kept_++; }
    u32 takeDelivered(); // a second, since the last call

private:
    u64 since_ = 0;
    u32 frames_ = 0;
    u32 measured_ = 0;
    u32 windows_ = 0;
    u64 reportUs_ = 0;
    u32 kept_ = 0;
    SKIP_CONTEXT skip_ = {};
};

} // namespace dsp
