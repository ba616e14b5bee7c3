// The times of a stream's frames between count and clock.
#include "pack/frame_time.h"

#include <gtest/gtest.h>

namespace {

constexpr u64 start = 5'000'000'000; // more than 32 bits

TEST(FrameTime, ASecondOfFramesTakesAThousandMilliseconds)
{
    for (u32 fps : {1, 7, 15, 25, 30}) {
        SCOPED_TRACE(fps);
        dsp::FrameTime time;
        u64 last = time.next(fps, start);
        EXPECT_EQ(last, start);
        for (u32 i = 1; i <= 20 * fps; i++) {
            u64 late = i * 37 % 90; // the frame's way
            u64 next = time.next(fps, start + 1000 * i / fps + late);
            EXPECT_NEAR(next - last, 1000.0 / fps, 1);
            EXPECT_TRUE(i % fps != 0 || next == start + 1000 * i / fps);
            last = next;
        }
    }
}

TEST(FrameTime, FollowsTheClockAndNeverGoesBack)
{
    constexpr struct {
        u32 fps;
        u64 now; // after the start
        u64 time;
    } frames[] = {
        {25, 0, 0},       {25, 140, 40},    {25, 181, 181},   // more than 100 ms behind
        {25, 5181, 5181}, {25, 5221, 5221},                   // five seconds without camera
        {2, 5261, 5721},  {2, 5301, 5722},                    // so few a second never came
        {25, 5341, 5723}, {25, 5700, 5763}, {25, 5800, 5803}, // until the clock has caught up
        {2, 6800, 6303},  {2, 7304, 7304},                    // here a frame is 500 ms
    };
    dsp::FrameTime time;
    for (const auto &frame : frames)
        EXPECT_EQ(time.next(frame.fps, start + frame.now), start + frame.time) << frame.now;
}

} // namespace
