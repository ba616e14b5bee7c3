// Sleeps, clocks and time stamps.
#pragma once

#include <sys/time.h>

#include <ctime>

#include "dsp/types.h"

extern "C" {
i32 SAL_msleep(u32 milliseconds);
i32 SAL_waitMsecs(u32 milliseconds); // kept for its name
i32 SAL_mselect(i32 fd, u32 milliseconds);
u64 SAL_getTimeOfJiffies();
i32 SAL_getTimeOfDay(timeval *time); // kept for its name
i32 SAL_getCurrentTimeUs(u64 *microseconds);
void SAL_getDateTime(DATE_TIME *dateTime);
i32 SAL_getCurrentTime(char *text);           // 64 bytes
i32 SAL_getAverageTime(u32 value, u32 count); // kept for its name

/** The SoC's clock in milliseconds; 0 until its media interface runs. */
u32 SysHal_drvGettime();
}

namespace dsp {

/** The moment on the monotonic clock at which a wait of so many milliseconds ends. */
timespec deadlineAfter(u32 milliseconds);

/**
 * For schedules whose turn n is due n intervals after their start. Of the missed turns only the
 * last four are made up for: after a night without pictures a thread would hurry all day.
 */
void leaveOutMissed(u32 &turns, u64 elapsed, u64 interval);

} // namespace dsp
