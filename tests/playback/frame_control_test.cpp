// Which decoded pictures go on to the display.
#include "playback/frame_control.h"

#include <gtest/gtest.h>

#include "tests/support/test_host.h"

namespace {

TEST(FrameControl, SpreadsWhatItLeavesOut)
{
    constexpr struct {
        i32 inRate;
        i32 outRate;
        u32 kept; // of the pictures of one second
    } cases[] = {{30, 25, 25}, {50, 25, 25}, {20, 25, 20}, {25, 25, 25}};
    for (const auto &[inRate, outRate, expected] : cases) {
        SKIP_CONTEXT context = {.inRate = inRate, .outRate = outRate};
        u32 kept = 0;
        for (i32 i = 0; i < inRate; i++) {
            bool isKept = Utils_doSkipFrame(&context) != 0;
            EXPECT_TRUE(isKept || i > 0);
            kept += isKept;
        }
        EXPECT_EQ(kept, expected) << inRate;
    }
}

TEST(FrameControl, MeasuresWholeSeconds)
{
    dsp::RateWindow rate;
    rate.restart(5'000'000);
    for (u32 i = 0; i < 40; i++)
        rate.count();
    EXPECT_FALSE(rate.update(5'999'999, 25));
    EXPECT_EQ(rate.measured(), 0U);
    EXPECT_FALSE(rate.update(6'000'000, 25));
    EXPECT_EQ(rate.measured(), 40U);
    for (u32 i = 0; i < 40; i++)
        rate.count();
    EXPECT_FALSE(rate.update(7'950'000, 25)) << "counts as two seconds";
    EXPECT_EQ(rate.measured(), 20U);
    EXPECT_FALSE(rate.update(1'000'000, 25)) << "the clock was set back";
    EXPECT_FALSE(rate.update(2'000'000, 25));
    EXPECT_EQ(rate.measured(), 0U);
}

TEST(FrameControl, KnowsWhichStreamIsTooFast)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    FRM_CTRL_INFO *control = nullptr;
    EXPECT_EQ(FrmCtrl_drvInit(4, &control), -1);
    ASSERT_EQ(FrmCtrl_drvInit(1, &control), 0);

    constexpr struct {
        u32 frames;
        u32 time;
        u32 skip; // of PAL cameras
    } cases[] = {{30, 24, 0}, {30, 25, 1}, {26, 25, 0}};
    for (const auto &[frames, time, expected] : cases) {
        const u32 pair[] = {frames, time};
        EXPECT_EQ(FrmCtrl_drvSetFrmInfo(&control, pair), 0);
        u32 skip = 7;
        EXPECT_EQ(FrmCtrl_drvCtrlProc(&control, 0, 40, &skip), 0);
        EXPECT_EQ(skip, expected) << frames << " " << time;
    }
    EXPECT_EQ(control->uiSleepTime, 1000 * (40 - 26) / (40 * 26) + 1U);
    EXPECT_EQ(FrmCtrl_drvDelete(&control), 0);
    EXPECT_EQ(FrmCtrl_drvDelete(&control), -1);
}

} // namespace
