// The board's clocks and the waits on them.
#include "board/memory/clock.h"
#include "board/memory/control.h"

#include <gtest/gtest.h>
#include <sys/times.h>

#include <atomic>
#include <thread>

#include "soc/memory.h"

extern "C" clock_t __wrap_times(tms *buffer);

TEST(BoardClock, GoesForwardFromOneSecondTogetherWithTheTicks)
{
    u32 start = hd_gettime_ms();
    EXPECT_GE(start, 1000U);
    EXPECT_GE(hd_gettime_us() / 1000, start);
    // This is 16 ticks before the 32-bit count wraps. A minute adds 6,000 ticks, so the count ends
    // near 5,984, and the limit of 7000 leaves room for time that passes meanwhile.
    board::setTicks(0xFFFFFFF0);
    EXPECT_GE(u32(__wrap_times(nullptr)), 0xFFFFFFF0);
    board::advanceClock(60'000);
    EXPECT_GE(hd_gettime_ms(), start + 60'000);
    EXPECT_LT(u32(__wrap_times(nullptr)), 7000U) << "6,000 ticks later, past the wrap";
}

TEST(BoardClock, WaitsEndWithTheirConditionTheTimeOrTheProcess)
{
    EXPECT_TRUE(board::waitFor(0, [] { return true; }));
    u64 start = hd_gettime_us();
    EXPECT_FALSE(board::waitFor(20, [] { return false; }));
    EXPECT_GE(hd_gettime_us(), start + 20'000);

    std::atomic<bool> isThere = false;
    std::thread other([&] {
        isThere = true;
        board::wakeWaits();
    });
    // With -1 there is no time limit, so the other thread has to set the flag before it wakes the
    // wait.
    EXPECT_TRUE(board::waitFor(-1, [&] { return isThere.load(); }));
    other.join();

    std::atomic<bool> isWaiting = false;
    std::thread forward([&] {
        // The clock moves only once the condition has been looked at. Moved earlier, the hour
        // would be over before the wait began, and the wait would last a real one.
        isWaiting.wait(false);
        board::advanceClock(3'600'000);
    });
    EXPECT_FALSE(board::waitFor(3'600'000, [&] {
        isWaiting = true;
        isWaiting.notify_one();
        return false;
    }));
    forward.join();
    board::endWaits();
    EXPECT_FALSE(board::waitFor(-1, [] { return true; }));
}
