// Forwarding of log lines to the device's log service.
#pragma once

#include <atomic>

#include "dsp/types.h"

extern "C" {
i32 Log4j_recordLevel(u32 level); // 0 when lines of this level are forwarded, else -1
i32 Log4j_updateSyncStatus(u32 flag);
u32 Log4j_getSyncStatus(); // kept for its name
i32 Log4j_setRecordLevel(u32 level);
i32 Log4j_init();
}

namespace dsp {

/** The log service takes lines up to this level. */
extern std::atomic<u32> recordLevel;

/** Hands one record to the log service and marks that a sync is due. */
void forwardLog(const char *function, int line, const char *text);

} // namespace dsp
