// Films that pause: their last picture belongs to its window, whatever happens to the display.
#include <gtest/gtest.h>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/display/control.h"
#include "display/disp_dev.h"
#include "dsp/decode.h"
#include "dsp/display.h"
#include "tests/support/clip.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

// The luma that tells the film's last picture from those before it.
constexpr u32 last = test::clipLuma(test::clipPictures - 1);

u32 lumaAt(u32 x, u32 y)
{
    const board::PanelPicture panel = board::panel(0);
    return panel.pixels[y * panel.width + x];
}

// The default place lies in the whole window and in the moved one of the second test, but outside
// the small camera window, so one check serves all of them.
bool isShown(u32 x = 300, u32 y = 600)
{
    // Coding changes the luma a little, so 3 steps are allowed. The unsigned difference wraps, and
    // the cast brings its sign back: 97 - 100 becomes -3.
    return std::abs(i32(lumaAt(x, y) - last)) <= 3;
}

/** A film that has come to its last picture, on the whole panel. */
class PausedFilm : public testing::Test {
protected:
    PausedFilm()
    {
        // The second channel is for the camera window that one of the tests adds.
        host.para.dispDevPrm[0].chnCnt = 2;
        host.para.decChnCnt = 1;
        host.para.decShareBuf[0].bufLen = 200000;
        EXPECT_EQ(host.start(), 0);
        // Here the window gets its source before it starts and before the film plays. The last
        // test goes the other way round.
        EXPECT_EQ(host.send(HOST_CMD_DISP_SET_VDEC_DISP, 0, DISP_SRC_PRM{1, {0}, {0}, {0}}), 0);
        EXPECT_EQ(start(whole), 0);
        play();
        EXPECT_TRUE(waitUntil([] { return isShown(); }));
    }

    void play()
    {
        // Static, so the clip is encoded once and shared by all tests.
        static const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
        EXPECT_EQ(
            host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{VDEC_DEC_MODE_FILE, STREAM_PACK_MP4}), 0);
        EXPECT_EQ(SystemPrm_writeDecSharedPool(0, clip.film.data(), u32(clip.film.size())), 0);
    }

    template <typename... Entries>
    i32 start(const Entries &...entries)
    {
        // The command names the complete set of windows: start(whole) after start(whole, small)
        // takes the small one away.
        return host.send(HOST_CMD_DISP_START, 0, DISP_START_PRM{sizeof...(entries), {entries...}});
    }

    // Channel, left, top, width and height come first, so this fills the upright panel of 600 x
    // 1024.
    static constexpr DISP_START_PRM::Entry whole = {0, 0, 0, 600, 1024, {}, 2, {}};
    static constexpr DISP_START_PRM::Entry small = {1, 0, 0, 200, 200, {}, 1, {}};

    TestHost host{108};
};

} // namespace

TEST_F(PausedFilm, StaysWhateverHappensToTheDisplay)
{
    // Asleep first, then awake. The checks in this test mostly do not wait, so the picture has to
    // be back when the command returns.
    for (u32 isAsleep : {1, 0})
        ASSERT_EQ(host.send(HOST_CMD_DISP_SET_VIDEO_OUT, 0, isAsleep), 0);
    EXPECT_TRUE(isShown()) << "awake again";
    for (u32 mirror : {0, 2, 3, 1}) {
        ASSERT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{0, mirror}), 0);
        EXPECT_TRUE(isShown()) << "mirror " << mirror;
    }
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_VI_DISP, 0, DISP_SRC_PRM{1, {0}, {1}, {0}}), 0);
    ASSERT_EQ(start(whole, small), 0);
    // More than five further pictures have to appear, so the film's picture must last through
    // repeated output with the camera and not just through the first one.
    const u32 count = board::displayState(0).shownCount;
    EXPECT_TRUE(waitUntil([&] { return board::displayState(0).shownCount > count + 5; }));
    EXPECT_TRUE(isShown()) << "below a camera";
    ASSERT_EQ(start(whole), 0);
    EXPECT_TRUE(isShown()) << "alone again";
    EXPECT_TRUE(isShown(100, 100)) << "where the camera was";
}

TEST_F(PausedFilm, MovesWithItsWindowAndLeavesWithIt)
{
    // Covers columns 200 to 499 and rows 400 to 699. The places checked are 10 pixels inside two
    // corners and 10 outside one, where the panel must be black again.
    constexpr DISP_START_PRM::Entry moved = {0, 200, 400, 300, 300, {}, 2, {}};
    ASSERT_EQ(start(moved), 0);
    EXPECT_TRUE(isShown(210, 410) && isShown(490, 690));
    EXPECT_EQ(lumaAt(190, 390), 0U);
    // A stop gives up the film's picture. Starting whole and then moved must not bring it back at
    // (300, 600), which lies in both windows.
    ASSERT_EQ(host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{1, {0}}), 0);
    ASSERT_EQ(start(whole), 0);
    ASSERT_EQ(start(moved), 0);
    EXPECT_EQ(lumaAt(300, 600), 0U) << "was there before the stop";
}

// Hosts may choose a film when it has come to its end.
TEST_F(PausedFilm, IsShownByAWindowThatStartsLater)
{
    const DISP_SRC_PRM source = {1, {0}, {0}, {0}};
    ASSERT_EQ(host.startCameras(), 0);
    for (bool isCamera : {false, true}) {
        ASSERT_EQ(host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{1, {0}}), 0);
        // Has to come before play, or the pushes of the film before would count towards this one.
        board::clearCalls();
        play();
        // All pictures have gone to the decoder while no window was open, so the window can only
        // show one that was kept.
        ASSERT_TRUE(waitUntil(
            [] { return board::callCount("hd_videodec_push_in_buf") == test::clipPictures; }));
        // In the second round the window starts with a camera as its source and is then switched
        // to the film that has ended.
        if (isCamera) {
            ASSERT_EQ(host.send(HOST_CMD_DISP_SET_VI_DISP, 0, source), 0);
        }
        ASSERT_EQ(start(whole), 0);
        ASSERT_EQ(host.send(HOST_CMD_DISP_SET_VDEC_DISP, 0, source), 0);
        EXPECT_TRUE(waitUntil([] { return isShown(); })) << isCamera;
    }
}
