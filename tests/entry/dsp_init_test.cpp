// The command that starts everything, on boards with different units.
#include <gtest/gtest.h>

#include <ostream>

#include "board/device/control.h"
#include "capture/capt_drv.h"
#include "dsp/capture.h"
#include "dsp/system.h"
#include "tests/support/test_host.h"

namespace {

using Names = std::vector<std::string>;

struct BoardUnits {
    u32 boardType;
    Names units; // with an init of their own, in their order
};

/** For the name of the test. */
void PrintTo(const BoardUnits &board, std::ostream *out)
{
    *out << "board " << board.boardType;
}

class DspInit : public testing::TestWithParam<BoardUnits> {};

/** The calls that start the media interface, among all that the modules make. */
Names startCalls()
{
    Names names;
    for (const board::Call &call : board::calls())
        if (call.function == "hd_common_sysconfig" ||
            (call.function.starts_with("hd_") && call.function.ends_with("_init")))
            names.push_back(call.function);
    return names;
}

} // namespace

TEST_P(DspInit, StartsTheUnitsOfTheBoard)
{
    TestHost host(GetParam().boardType);
    EXPECT_EQ(startCalls(), Names()) << "nothing before the command";
    ASSERT_EQ(host.start(), 0);

    Names expected = {"hd_common_init", "hd_common_sysconfig", "hd_common_mem_init"};
    for (const std::string &unit : GetParam().units)
        expected.push_back("hd_" + unit + "_init");
    EXPECT_EQ(startCalls(), expected);
}

INSTANTIATE_TEST_SUITE_P(
    Boards, DspInit,
    testing::Values(BoardUnits{108,
                               {"videocap", "videoproc", "videoenc", "videoout", "gfx", "videodec",
                                "audioout", "audiocap"}},
                    BoardUnits{124,
                               {"videocap", "videoproc", "videoenc", "gfx", "videodec", "audioout",
                                "audiocap"}},
                    BoardUnits{127, {"videoout", "gfx", "videodec", "audioout", "audiocap"}},
                    BoardUnits{107,
                               {"videocap", "videoproc", "videoenc", "gfx", "videodec", "audioout",
                                "audiocap"}}));

TEST(SecondDspInit, LeavesRunningCamerasAlone)
{
    TestHost host(121);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START), 0);
    board::clearCalls();
    EXPECT_EQ(host.start(), -1);
    EXPECT_EQ(startCalls(), Names());
    EXPECT_TRUE(g_stCaptDrvCtrl.chn[0].started);
}

TEST(SecondDspInit, DoesNothingOnABoardWithoutCameras)
{
    TestHost host(123);
    ASSERT_EQ(host.start(), 0);
    host.para.decChnCnt = 1;
    SHARE_RING_INFO &ring = host.para.decShareBuf[0];
    ring.bufLen = 100;
    EXPECT_EQ(host.start(), 0);
    EXPECT_EQ(ring.pVirtAddr, nullptr);
}
