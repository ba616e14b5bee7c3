// The SoC's clocks, `times`, and the waits of the units on them.
#include "board/memory/clock.h"

#include <sys/times.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "board/device/calls.h"
#include "board/memory/control.h"
#include "soc/memory.h"

namespace board {
namespace {

// The device has run for 26 days: its milliseconds no longer fit a signed word. So each test and
// each run meets a mistake that would else show only in a device that stays on.
constexpr u64 startUs = 2'250'000'000'000;

constexpr u64 usPerTick = 10'000;

// Pictures become due without an event of their own.
constexpr u64 lookAgainUs = 5'000;

std::atomic<u64> forwardUs = 0;
std::atomic<u32> ticksAhead = 0;
std::atomic<bool> isEnding = false;

struct Waits {
    std::mutex lock;
    std::condition_variable changed;
    std::atomic<u32> changes = 0;
};

// Threads outlive main and may wait for good: never destroyed.
Waits &waits = *new Waits;

u64 monotonicUs()
{
    auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds>(now).count();
}

u32 ticks()
{
    return u32(nowUs() / usPerTick) + ticksAhead;
}

} // namespace

u64 nowUs()
{
    static const u64 origin = monotonicUs();
    return startUs + monotonicUs() - origin + forwardUs;
}

bool waitFor(i32 milliseconds, const std::function<bool()> &condition)
{
    u64 end = milliseconds < 0 ? UINT64_MAX : nowUs() + u64(milliseconds) * 1000;
    while (!isEnding) {
        u32 seen = waits.changes;
        u64 now = nowUs(); // before the look: a busy machine may be away for the whole wait
        if (condition())
            return true;
        if (now >= end)
            return false;
        auto pause = std::chrono::microseconds(std::min(end - now, lookAgainUs));
        std::unique_lock guard(waits.lock);
        waits.changed.wait_for(guard, pause, [&] { return waits.changes != seen || isEnding; });
    }
    // Nobody is to hear of a timeout before its time: the process is gone by then.
    while (milliseconds >= 0 && nowUs() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return false;
}

void wakeWaits()
{
    {
        std::lock_guard guard(waits.lock);
        waits.changes++;
    }
    waits.changed.notify_all();
}

std::mutex exitLock;

void endWaits()
{
    const bool isFirst = !isEnding.exchange(true);
    wakeWaits();
    if (isFirst)
        exitLock.lock();
}

void advanceClock(u32 milliseconds)
{
    forwardUs += u64(milliseconds) * 1000;
    wakeWaits();
}

void setTicks(u32 wished)
{
    ticksAhead += wished - ticks();
}

} // namespace board

using namespace board;

u32 hd_gettime_ms()
{
    countCall("hd_gettime_ms");
    return nowUs() / 1000;
}

u64 hd_gettime_us()
{
    countCall("hd_gettime_us");
    return nowUs();
}

extern "C" clock_t __wrap_times(tms *buffer);

clock_t __wrap_times(tms *buffer)
{
    times(buffer); // the process's own shares stay the system's
    return ticks();
}
