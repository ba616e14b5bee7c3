// Which modules a board starts, and in which order.
#pragma once

#include <span>

#include "dsp/types.h"
#include "platform/log.h"
#include "system/board_set.h"

extern "C" {
// The steps of HOST_CMD_DSP_INIT; 0 or -1.
i32 System_commonPlatSysInit(u32 boardType);
i32 System_commonDspSysInit();
i32 System_commonDspAiInit();
i32 System_commonDevInit();

// For hosts that start a module by itself; the library never stops one.
i32 System_commonMicroAlgInit();
i32 System_commonAudioInit();
i32 System_commonMicroAlgDeInit();
i32 System_commonAudioDeInit();
i32 System_commonVideoDeInit();
i32 System_commonSysDeInit();
i32 System_commonDeInit();
}

namespace dsp {

constexpr BoardSet CAMERA_BOARDS = BoardSet::allBut({107, 123, 127, 132});

struct StartUpRow {
    BoardSet boards;
    i32 (*start)();
    const char *failure;
    u32 failureLevel = LOG_LEVEL_ERROR;
};

/** In the order of their start. */
extern const std::span<const StartUpRow> MEDIA_MODULES;
extern const std::span<const StartUpRow> ANALYSIS_MODULES;

/** Starts what the board has, in the rows' order. Answers the first row that fails, else NULL. */
const StartUpRow *startInOrder(std::span<const StartUpRow> rows);

} // namespace dsp
