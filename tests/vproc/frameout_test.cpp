// The newest picture of each camera, as consumers without a channel of their own get it. The
// module's threads begin three seconds after the start.
#include <filesystem>
#include <functional>
#include <string>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "dsp/capture.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"
#include "tests/vproc/consumer.h"
#include "vproc/frameout_drv.h"
#include "vproc/frameout_shell.h"

namespace {

/** Looks at the newest picture; again, when the module took it back in the meantime. */
bool showsNewest(u32 chn, const std::function<bool(const SAL_FRAME_BUF &frame)> &isRight)
{
    LATEST_FRAME_REF ref;
    if (FrameOut_drvGetFrame(chn, &ref) != 0)
        return false;
    // Copies both the record and the video frame it points to, and links the copies. The module
    // may reuse the slot at any moment, and isRight must not see the fields change under it.
    SAL_FRAME_BUF frame = *ref.frame;
    SOC_VIDEO_FRAME record = *frame.pVideoFrame;
    frame.pVideoFrame = &record;
    bool result = isRight(frame);
    // Checked after the look and before the reference goes back. If the count has changed or the
    // slot is no longer valid, the pixels may have come from another picture, so the answer is
    // false and the caller tries again.
    bool wasHeld = ref.info->valid == 1 && ref.frame->frameCount == frame.frameCount;
    EXPECT_EQ(FrameOut_drvPutFrame(chn, &ref), 0);
    return wasHeld && result;
}

// Divides the picture into as many columns as bars are expected and compares their middles, so
// first + count may not exceed 8. The size is checked as a product, which also accepts an upright
// picture of 1080 by 1920.
bool hasBars(const SAL_FRAME_BUF &frame, u32 first, u32 count)
{
    for (u32 bar = 0; bar < count; bar++)
        if (lumaAt(frame, bar, count) != barLuma[first + bar])
            return false;
    return frame.width * frame.height == 1920 * 1080;
}

// Takes the text by value, so that the command gets characters it may write to.
i32 shell(std::string text)
{
    return FrameOut_drvProcProcess(text.data());
}

} // namespace

TEST(FrameOut, EachCamerasNewestPictureIsReady)
{
    TestHost host(125);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    // The pointer is deliberately neither null nor valid: the failing call has to clear it.
    LATEST_FRAME_REF ref = {reinterpret_cast<SAL_FRAME_BUF *>(4), nullptr};
    EXPECT_EQ(FrameOut_drvGetFrame(0, &ref), -1);
    EXPECT_EQ(ref.frame, nullptr);

    EXPECT_EQ(shell("SAVEDATA 1"), 0);
    u64 counts[2] = {};
    for (u32 round = 0; round < 8; round++) // more than the ring has slots
        for (u32 chn : {0, 1})
            EXPECT_TRUE(waitUntil([&] {
                return showsNewest(chn, [&](const SAL_FRAME_BUF &frame) {
                    // Counts only a picture newer than the last one looked at, so eight rounds
                    // need eight different pictures of each camera.
                    bool isNew = frame.frameCount > counts[chn];
                    counts[chn] = frame.frameCount;
                    return isNew && frame.width == 1920 && showsItsTime(frame);
                });
            }));
    // Two cameras with 4 + 1 blocks each make 10.
    EXPECT_LE(board::memoryUse().unitBlocks, 10U) << "of each camera four lent and the newest one";
    std::string saved = board::machinePath("/home/config/dspdata/FrameOut_");
    for (const char *camera : {"VisIn", "IRIn"})
        EXPECT_EQ(std::filesystem::file_size(saved + camera + "_yuv_1920x1080_0.nv12"),
                  1920U * 1080 * 3 / 2);

    const auto isThere = [] { return showsNewest(0, [](const SAL_FRAME_BUF &) { return true; }); };
    EXPECT_EQ(host.send(HOST_CMD_CAPT_STOP, 0), 0);
    board::advanceClock(2000);
    EXPECT_FALSE(isThere()) << "who was there before the stop";
    EXPECT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    EXPECT_TRUE(waitUntil(isThere));
}

TEST(FrameOut, ChannelsFollowTheBoard)
{
    ASSERT_EQ(TestHost(121).start(), 0); // one camera
    LATEST_FRAME_REF ref;
    EXPECT_EQ(FrameOut_drvGetFrame(1, &ref), -1);
    EXPECT_EQ(FrameOut_drvPutFrame(1, &ref), -1);
    EXPECT_EQ(FrameOut_drvPutFrame(0, &ref), 0);
    EXPECT_EQ(FrameOut_drvPutFrame(0, nullptr), -1);

    EXPECT_EQ(shell("setFoFpsTime 20"), 0);
    EXPECT_EQ(shell("setFoFpsTime 3601"), 0); // logged
    // The command names no channel, and the value is found in channel 1 even on a board with one
    // camera. The 3601 has left the 20 in place.
    EXPECT_EQ(gstFrameOutDrvInfo.stDrvChanInfo[1].FpsTime, 20U);
    EXPECT_EQ(shell("debug 1"), -1);
    EXPECT_EQ(shell("debug 2 1"), 0);
    EXPECT_EQ(shell("debug 1 1"), 0);
    EXPECT_EQ(gstFrameOutDrvInfo.stDrvChanInfo[1].uiDebug, 1U);
}

TEST(FrameOut, OtherBoardsHaveNone)
{
    ASSERT_EQ(TestHost(108).start(), 0);
    LATEST_FRAME_REF ref;
    EXPECT_EQ(FrameOut_drvGetFrame(0, &ref), -1);
}

// One board with its sensor and the window to set. The window is given in the upright picture:
// 1920 wide, its right half begins at 960; turned and 1080 wide, at 540.
struct WindowCase {
    const char *name;
    u32 boardType;
    u8 rotation; // of the sensor
    CAPT_CROP_PRM rightHalf;
};

/** For the name of the test. */
void PrintTo(const WindowCase &window, std::ostream *out)
{
    *out << window.name;
}

class FrameOutWindow : public testing::TestWithParam<WindowCase> {};

TEST_P(FrameOutWindow, FollowsTheHost)
{
    // The board and the turn of its sensor are set before the host is created, so that the start
    // already finds them.
    board::chooseBoard(GetParam().boardType);
    board::hardware().sensors[0].rotation = GetParam().rotation;
    TestHost host;
    ASSERT_EQ(host.start(), 0);
    board::setSquareMoving(false);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    auto setWindow = [&](const CAPT_CROP_PRM &window) {
        EXPECT_EQ(host.send(HOST_CMD_CAPT_SET_VIDEO_PARAM, 0, window), 0);
    };
    // The width of 250 stays below 256 after it is aligned to 4, so the full picture with its
    // eight bars has to remain.
    setWindow({1, 0, 0, 0, 250, 400}); // too small: refused once
    EXPECT_TRUE(waitUntil([] {
        return showsNewest(0, [](const SAL_FRAME_BUF &frame) { return hasBars(frame, 0, 8); });
    }));
    EXPECT_EQ(test::logged("W or H after align_4 is smaller than 256"), 1U);
    // The right half holds bars 4 to 7. It has to come enlarged to the full number of pixels,
    // because hasBars checks that too.
    setWindow(GetParam().rightHalf);
    EXPECT_TRUE(waitUntil([] {
        return showsNewest(0, [](const SAL_FRAME_BUF &frame) { return hasBars(frame, 4, 4); });
    }));
}

constexpr WindowCase windowCases[] = {
    {"OfTheCamera", 121, 0, {1, 0, 960, 200, 960, 540}},
    {"OfATurnedCamera", 121, 1, {1, 0, 540, 0, 540, 960}},
    {"OfACameraTurnedTheOtherWay", 121, 3, {1, 0, 540, 0, 540, 960}},
    {"OfItsOwnChannel", 131, 0, {1, 0, 960, 200, 960, 540}},
};

// The names come from PrintTo, so each has to be unique and made of letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Boards, FrameOutWindow, testing::ValuesIn(windowCases),
                         testing::PrintToStringParamName());
