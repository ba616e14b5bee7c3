// What the debug shell shows and switches of picture modelling.
#pragma once

#include "face/pictures/bm_buffer.h"

struct BM_SWITCHES {
    std::atomic<u32> isSaving;        // pictures of all steps
    std::atomic<u32> isTrying;        // other sizes, when there is no face
    std::atomic<u32> isTurning;       // and quarter turns
    std::atomic<u32> isFollowingTurn; // that a JPEG asks for
    std::atomic<u32> isForced = 1;    // code each picture anew
    std::atomic<u32> logs[10];
    std::atomic<u32> extraLog;
};
extern BM_SWITCHES g_bmSwitches;

constexpr u32 BM_LOG_RATE = 7; // of BM_SWITCHES::logs

struct BM_STATISTICS {
    u32 count[DFR_BM_TIME_MAX];
    u32 sum[DFR_BM_TIME_MAX]; // milliseconds
    u32 last[DFR_BM_TIME_MAX];
    DFR_SIZE size[DFR_BM_TIME_MAX];
    u32 total; // pictures
    u32 succeeded;
    u32 failed;
    u64 busy; // milliseconds
    u32 lastKind;
};

extern "C" {
/** A step is over: keeps its time, and the size that the picture has now. */
i32 Dfr_imageUpdateInfo(u64 *bmTime, u32 stage, u32 width, u32 height);
i32 Dfr_imageBmCntUpdate(u32 ok); // a picture is over
}

namespace dsp {

BM_STATISTICS bmStatistics();
/** A picture is accepted; the first one after a rest begins a busy time. */
void countRequest(u32 kind, bool isFirst);

/** The newest step, for the tables. */
extern std::atomic<const char *> bmStep;

/** Writes a step's picture when that is switched on; the name tells quarter turns, if any. */
void saveBmFrame(const BmBufInfo &buf, const SAL_FRAME_BUF &frame, const char *step, u32 turns = 0);

} // namespace dsp
