// Sleeps, clocks and time stamps.
#include "platform/clock.h"

#include <poll.h>
#include <sys/select.h>
#include <sys/times.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "platform/log.h"
#include "platform/status.h"
#include "soc/memory.h"

LOG_SOURCE("DSP", "sal_time");

namespace {

constexpr u32 msPerSecond = 1000;
constexpr u32 usPerMs = 1000;
constexpr u32 nsPerMs = 1'000'000;
constexpr long nsPerSecond = 1'000'000'000;
constexpr u32 noMinimum = 0x7FFFFFFF;

// The system's tick counter, carried on beyond its 32 bits.
std::atomic<u64> lastTicks = 0x7FFFFFFF;

/** Measured values of one group, for SAL_getAverageTime. */
struct Samples {
    u32 max = 0;
    u32 min = noMinimum;
    u64 sum = 0;
    u32 count = 0;
};
std::mutex samplesLock;
Samples samples;
u32 groupSize;

} // namespace

i32 SAL_msleep(u32 milliseconds)
{
    timeval left;
    left.tv_sec = milliseconds / msPerSecond;
    left.tv_usec = milliseconds % msPerSecond * usPerMs;
    int result;
    do // select() leaves the time that remains
        result = select(0, nullptr, nullptr, nullptr, &left);
    while (result < 0 && errno == EINTR);
    if (result < 0) {
        int error = errno;
        LOG_ERROR("select TimeOut err %d", result);
        LOG_ERROR("errno:%d,error:%s", error, strerror(error));
        return -1;
    }
    return 0;
}

i32 SAL_waitMsecs(u32 milliseconds)
{
    timespec time;
    time.tv_sec = milliseconds / msPerSecond;
    time.tv_nsec = milliseconds % msPerSecond * nsPerMs;
    return nanosleep(&time, nullptr);
}

// With poll(), because select() knows no descriptor above 1023.
i32 SAL_mselect(i32 fd, u32 milliseconds)
{
    pollfd waited = {fd, POLLIN, 0};
    int result = fd < 0 ? -1 : poll(&waited, 1, std::min<u32>(milliseconds, INT_MAX));
    return waited.revents & POLLNVAL ? -1 : result;
}

u64 SAL_getTimeOfJiffies()
{
    static const u64 msPerTick = msPerSecond / sysconf(_SC_CLK_TCK);
    // Read before the counter: a value that is newer than the counter would look like a wrap.
    u64 last = lastTicks;
    u32 counter = times(nullptr); // else it adds up what all threads have used
    if (counter == UINT32_MAX || counter == static_cast<u32>(last))
        return last * msPerTick;
    u64 ticks = (last & ~u64{UINT32_MAX}) | counter;
    if (ticks < last)
        ticks += u64{1} << 32;
    while (last < ticks && !lastTicks.compare_exchange_weak(last, ticks)) {
    }
    return std::max(last, ticks) * msPerTick;
}

i32 SAL_getTimeOfDay(timeval *time)
{
    int result = time ? gettimeofday(time, nullptr) : -1;
    if (result != 0) {
        LOG_ERROR("select TimeOut err %d", result);
        return -1;
    }
    return 0;
}

i32 SAL_getCurrentTimeUs(u64 *microseconds)
{
    if (!microseconds) {
        LOG_ERROR("current is NULL!!");
        return -1;
    }
    timeval now;
    gettimeofday(&now, nullptr);
    *microseconds = now.tv_sec * u64{1'000'000} + now.tv_usec;
    return 0;
}

void SAL_getDateTime(DATE_TIME *dateTime)
{
    // Not the C library's break-down: it takes the time-zone lock, and every key frame is dated.
    constexpr u32 secondsPerDay = 24 * 60 * 60;
    const u32 now = static_cast<u32>(time(nullptr));
    const u32 second = now % secondsPerDay;
    const std::chrono::sys_days today(std::chrono::days(now / secondsPerDay));
    const std::chrono::year_month_day date(today);
    dateTime->year = static_cast<u16>(static_cast<int>(date.year()));
    dateTime->month = static_cast<u16>(static_cast<u32>(date.month()));
    dateTime->weekday = static_cast<u16>(std::chrono::weekday(today).c_encoding());
    dateTime->day = static_cast<u16>(static_cast<u32>(date.day()));
    dateTime->hour = static_cast<u16>(second / 3600);
    dateTime->minute = static_cast<u16>(second / 60 % 60);
    dateTime->second = static_cast<u16>(second % 60);
    dateTime->reserved = 0;
}

i32 SAL_getCurrentTime(char *text)
{
    if (!text) {
        LOG_ERROR("current is NULL!!");
        return -1;
    }
    // One reading for both: two could fall into different seconds.
    timeval now;
    gettimeofday(&now, nullptr);
    tm local;
    localtime_r(&now.tv_sec, &local);
    snprintf(text, 64, "%02d%02d%02d%02d%02d%02d%03ld", local.tm_year - 100, local.tm_mon + 1,
             local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, now.tv_usec / usPerMs);
    return 0;
}

i32 SAL_getAverageTime(u32 value, u32 count)
{
    std::lock_guard guard(samplesLock);
    if (count != groupSize) {
        groupSize = count;
        samples = {};
    }
    if (count == 0) {
        LOG_ERROR("localCnt %d", count);
        return -1;
    }
    samples.max = std::max(samples.max, value);
    samples.min = std::min(samples.min, value);
    samples.sum += value;
    samples.count++;
    if (samples.count == count) {
        LOG_INFO("maxTime %d minTime %d average %d", samples.max, samples.min,
                 static_cast<u32>(samples.sum / count));
        samples = {};
    }
    return 0;
}

u32 SysHal_drvGettime()
{
    return g_stDspStatus.hdalInited ? hd_gettime_ms() : 0;
}

timespec dsp::deadlineAfter(u32 milliseconds)
{
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += milliseconds / msPerSecond;
    deadline.tv_nsec += milliseconds % msPerSecond * nsPerMs;
    if (deadline.tv_nsec >= nsPerSecond) {
        deadline.tv_sec++;
        deadline.tv_nsec -= nsPerSecond;
    }
    return deadline;
}

void dsp::leaveOutMissed(u32 &turns, u64 elapsed, u64 interval)
{
    constexpr u32 latest = 4;
    const u64 passed = elapsed / interval;
    if (passed > u64(turns) + latest)
        turns = static_cast<u32>(passed - latest);
}
