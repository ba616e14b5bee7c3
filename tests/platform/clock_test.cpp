// Sleeps, clocks and time stamps.
#include "board/memory/control.h"
#include "platform/clock.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/log4j.h"
#include "tests/support/log.h"

namespace {

/** Milliseconds that a sleep takes when a signal arrives after 20 of them. */
template <typename Sleep>
u32 timeInterrupted(Sleep sleep)
{
    signal(SIGALRM, [](int) {});
    itimerval soon = {{0, 0}, {0, 20'000}};
    setitimer(ITIMER_REAL, &soon, nullptr);
    auto start = std::chrono::steady_clock::now();
    sleep();
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() -
                                                                 start)
        .count();
}

TEST(Clock, OneSleepOutlivesASignal)
{
    EXPECT_GE(timeInterrupted([] { EXPECT_EQ(SAL_msleep(80), 0); }), 79U);
    EXPECT_LT(timeInterrupted([] { EXPECT_EQ(SAL_waitMsecs(10'000), -1); }), 9'000U);
}

TEST(Clock, WaitsForDescriptorsAboveThoseOfSelect)
{
    rlimit limit = {2048, 2048};
    int ends[2];
    if (setrlimit(RLIMIT_NOFILE, &limit) != 0 || pipe(ends) != 0)
        GTEST_SKIP() << "no descriptor above 1023 here";
    const int high = dup2(ends[0], 1500);
    ASSERT_EQ(high, 1500);
    EXPECT_EQ(SAL_mselect(high, 10), 0);
    ASSERT_EQ(write(ends[1], "x", 1), 1);
    EXPECT_EQ(SAL_mselect(high, 10'000), 1);
    EXPECT_EQ(SAL_mselect(1501, 10), -1);
    EXPECT_EQ(SAL_mselect(-1, 10), -1);
}

TEST(Clock, TicksGoOnAcrossTheWrapOfTheirCounter)
{
    board::setTicks(0xFFFFFFFF - 20);
    const u64 before = SAL_getTimeOfJiffies();
    board::advanceClock(1000);
    const u64 after = SAL_getTimeOfJiffies();
    EXPECT_GE(after, before + 1000);
    EXPECT_LT(after, before + 60'000);
    EXPECT_GE(SAL_getTimeOfJiffies(), after);
}

TEST(Clock, TimeTextIsLocalAndDateTimeIsNot)
{
    setenv("TZ", "XXX-3", 1); // three hours ahead
    tzset();
    u64 first = 0;
    u64 last = 0;
    char text[64];
    DATE_TIME date;
    SAL_getCurrentTimeUs(&first);
    EXPECT_EQ(SAL_getCurrentTime(text), 0);
    SAL_getDateTime(&date);
    SAL_getCurrentTimeUs(&last);

    ASSERT_EQ(strlen(text), 15U);
    tm local = {};
    u32 milliseconds = 0;
    ASSERT_EQ(sscanf(text, "%2d%2d%2d%2d%2d%2d%3u", &local.tm_year, &local.tm_mon, &local.tm_mday,
                     &local.tm_hour, &local.tm_min, &local.tm_sec, &milliseconds),
              7);
    local.tm_year += 100;
    local.tm_mon--;
    const u64 shown = u64(timegm(&local) - 3 * 3600) * 1000 + milliseconds;
    EXPECT_GE(shown, first / 1000);
    EXPECT_LE(shown, last / 1000);

    tm utc = {};
    utc.tm_year = date.year - 1900;
    utc.tm_mon = date.month - 1;
    utc.tm_mday = date.day;
    utc.tm_hour = date.hour;
    utc.tm_min = date.minute;
    utc.tm_sec = date.second;
    const u64 seconds = timegm(&utc);
    EXPECT_GE(seconds + 1, first / 1'000'000);
    EXPECT_LE(seconds, last / 1'000'000);
    EXPECT_EQ(date.weekday, utc.tm_wday);
    EXPECT_EQ(SAL_getCurrentTimeUs(nullptr), -1);
}

TEST(Clock, AverageOfAGroup)
{
    Log4j_setRecordLevel(2);
    SAL_getAverageTime(1000, 2); // another group, given up
    for (u32 value : {10, 30, 20})
        EXPECT_EQ(SAL_getAverageTime(value, 3), 0);
    EXPECT_EQ(test::logged("maxTime 30 minTime 10 average 20"), 1U);
    EXPECT_EQ(SAL_getAverageTime(1, 0), -1);
}

} // namespace
