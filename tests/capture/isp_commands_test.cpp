// A host's way to the image processor behind a camera.
#include <gtest/gtest.h>

#include "board/capture/control.h"
#include "dsp/capture.h"
#include "soc/isp.h"
#include "tests/support/test_host.h"

namespace {

// Sets and reads keys of the image processor per channel through host commands. Setting needs both
// cameras started; the day state is read back after a change of sensor gain.
i32 setKey(u32 chan, u32 key, i32 value)
{
    return TestHost::send(HOST_CMD_SET_ISP_PARAM, chan, CAPT_ISP_KEY_PRM{key, value});
}

i32 keyOf(u32 chan, u32 key)
{
    // The -1 is no expected answer, so a reply that was not written back shows.
    CAPT_ISP_KEY_PRM prm = {key, -1};
    EXPECT_EQ(TestHost::send(HOST_CMD_GET_ISP_PARAM, chan, prm), 0);
    return prm.value;
}

TEST(IspCommands, ChangeAndShowWhatTheProcessorHolds)
{
    TestHost host;
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    // Refused, yet the value is not lost: channel 0 reads 64 once camera 1 runs.
    EXPECT_EQ(setKey(0, ISP_BRIGHTNESS_I, 64), -1) << "before the last camera starts";
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 1), 0);

    EXPECT_EQ(keyOf(0, ISP_BRIGHTNESS_I), 64) << "kept for the processor";
    EXPECT_EQ(setKey(1, ISP_BRIGHTNESS_I, 33), 0);
    EXPECT_EQ(keyOf(1, ISP_BRIGHTNESS_I), 33);
    EXPECT_EQ(keyOf(0, ISP_BRIGHTNESS_I), 64);

    EXPECT_EQ(keyOf(0, ISP_DAY_STATE_I), 1);
    board::setSensorGain(0, 32);
    EXPECT_EQ(keyOf(0, ISP_DAY_STATE_I), 0);
    EXPECT_EQ(keyOf(1, ISP_DAY_STATE_I), 1);
}

} // namespace
