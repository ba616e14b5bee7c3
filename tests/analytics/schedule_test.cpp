// The pace of the threads that look at single pictures.
#include "analytics/schedule.h"
#include "board/memory/control.h"

#include <gtest/gtest.h>

TEST(AnalyticsSchedule, MakesUpForTheLastPassesOnly)
{
    dsp::Schedule schedule = {.startMs = 0, .period = 60'000, .passes = 0};
    schedule.restart();
    // A pass is due at once after the restart; then 120'000 ms owe two at a period of 60'000, and
    // eight hours would owe 480 but yield five.
    for (auto [stalledMs, passes] : {std::pair{0U, 1U}, {120'000, 2}, {8 * 3600 * 1000, 5}}) {
        board::advanceClock(stalledMs);
        u32 made = 0;
        while (made < 100 && schedule.takeDue() == 0)
            made++;
        EXPECT_EQ(made, passes) << stalledMs;
    }
}
