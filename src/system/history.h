// The last 20 host commands and the last 20 events, for the debug shell.
#pragma once

#include "dsp/dsp.h"
#include "platform/mutex.h"

constexpr u32 HISTORY_LENGTH = 20;

/** A ring of entries: oldest first, they are wIdx..19 (once wrapped), then 0..wIdx - 1. */
template <typename Entry>
struct APP_HISTORY {
    u32 wIdx; // behind the newest entry, up to HISTORY_LENGTH
    u32 wrapped;
    SAL_MUTEX *lock;
    Entry entries[HISTORY_LENGTH];
};

constexpr u32 HOST_CMD_RUNNING = 255;
constexpr u32 CB_FUNC_RUNNING = 0xFFFFFFFF;

struct HOST_CMD_ENTRY {
    u32 cmd;
    u32 channel;
    u32 repeatCount; // further sends of the same code in a row
    u32 result;      // HOST_CMD_RUNNING until the command ends
    DATE_TIME beginTime;
    DATE_TIME endTime;
};

struct CB_FUNC_ENTRY {
    u32 channel;
    u32 type;
    u32 size;
    u32 repeatCount;
    u32 status; // CB_FUNC_RUNNING until the host's function returns, then 0
    DATE_TIME time;
};

using APP_HOST_CMD_INFO = APP_HISTORY<HOST_CMD_ENTRY>;
using APP_CB_FUNC_INFO = APP_HISTORY<CB_FUNC_ENTRY>;
static_assert(sizeof(APP_HOST_CMD_INFO) == 972);
static_assert(sizeof(APP_CB_FUNC_INFO) == 732);

extern "C" {
/** Records the start of a command (HOST_CMD_RUNNING) or its result. */
void SystemPrm_saveAppHostCmd(u32 cmd, u32 chan, u32 result);

/** Records the start of an event's delivery (CB_FUNC_RUNNING) or its end (0). */
void SystemPrm_saveAppcbFunStatus(const DSP_CB_INFO *info, u32 status);

// NULL while there is nothing to tell.
APP_HOST_CMD_INFO *SystemPrm_getAppHostCmd();
APP_CB_FUNC_INFO *SystemPrm_getAppCbFunc();
}
