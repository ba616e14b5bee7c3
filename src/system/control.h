// Locks and histories that the host interface shares, in one record that lives as long as the
// process.
#pragma once

#include <atomic>

#include "dsp/dsp.h"
#include "platform/mutex.h"
#include "system/history.h"

struct SYSTEM_CTRL {
    SAL_MUTEX *poolLocks[DSP_MAX_CHN][DSP_STREAM_CNT]; // for both pools of a stream
    std::atomic<APP_HOST_CMD_INFO *> hostCmds;         // NULL before the first command
    std::atomic<APP_CB_FUNC_INFO *> cbFuncs;           // NULL before the first event
};

namespace dsp {

/** Created with the first use; NULL when there is no memory. */
SYSTEM_CTRL *systemControl();

} // namespace dsp
