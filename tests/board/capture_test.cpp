// The simulated capture unit and what its cameras see.
#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "soc/capture.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "board/capture/camera.h"
#include "board/memory/blocks.h"
#include "board/memory/picture.h"
#include "board/processing/binding.h"
#include "soc/start.h"

namespace {

constexpr u32 controlId = 0x2000FFFF;
constexpr u32 inputId = 0x20000100;
constexpr u32 outputId = 0x20000001;
// Camera 1 is therefore controlled through 0x2001FFFF, and its path runs from 0x20010100 to
// 0x20010001.
constexpr u32 step = 0x10000; // from camera to camera

class BoardCapture : public testing::Test {
protected:
    void SetUp() override { hd_videocap_init(); }

    // Sets the function on the camera's control path before its output path is opened, given a
    // depth and started. Failures are only noted, so the returned path may be 0.
    static u32 open(u32 camera, u32 depth, u32 function = SOC_CAPTURE_VISIBLE)
    {
        u32 control = 0, path = 0;
        EXPECT_EQ(hd_videocap_open(0, controlId + camera * step, &control), 0);
        SOC_CAPTURE_CTRL ctrl = {function, 0};
        EXPECT_EQ(hd_videocap_set(control, HD_VIDEOCAP_PARAM_CTRL, &ctrl), 0);
        EXPECT_EQ(hd_videocap_open(inputId + camera * step, outputId + camera * step, &path), 0);
        // The depth is how many frames may be lent at once. With 1, a second pull fails until the
        // first frame is back.
        SOC_CAPTURE_OUT out = {};
        out.depth = depth;
        EXPECT_EQ(hd_videocap_set(path, HD_VIDEOCAP_PARAM_OUT, &out), 0);
        EXPECT_EQ(hd_videocap_start(path), 0);
        return path;
    }

    /** The camera's next picture, set upright as the library does it. */
    static std::vector<u8> nextUpright(u32 path, u32 width, u32 height, u32 direction,
                                       SOC_VIDEO_FRAME &frame)
    {
        frame = {};
        EXPECT_EQ(hd_videocap_pull_out_buf(path, &frame, 1000), 0);
        // NV12 has one luma byte per pixel and half as many chroma bytes after them: 480 by 270
        // takes 129,600 + 64,800 bytes.
        std::vector<u8> nv12(width * height * 3 / 2);
        auto picture = board::openPicture(frame);
        EXPECT_TRUE(picture);
        board::PictureMap map(frame.width, frame.height);
        // The turn comes before the scale, so width and height are those of the upright picture:
        // 1080 by 1920 for a 1920 by 1080 frame after a quarter turn.
        map.turn(direction);
        map.scale(width, height);
        map.draw(*picture, board::pictureOver(nv12.data(), width, height));
        // Given back only after the drawing has read the frame. At a depth of 1 the next pull
        // would fail without this.
        EXPECT_EQ(hd_videocap_release_out_buf(path, &frame), 0);
        return nv12;
    }
};

TEST_F(BoardCapture, GivesEachFrameOnceWithItsTime)
{
    board::hardware().sensors[0].rotation = 0;
    u32 path = open(0, 1);
    SOC_VIDEO_FRAME frame;
    u64 last = 0;
    for (int i = 0; i < 3; i++) {
        auto luma = nextUpright(path, 480, 270, 0, frame);
        EXPECT_GT(frame.frameCount, last);
        EXPECT_EQ(board::shownTime(luma.data(), 480, 270, 480), frame.timeUs / 1000);
        last = frame.frameCount;
    }
    EXPECT_EQ(board::memoryUse().unitBlocks, 0U);

    // One frame may be lent at a depth of 1, and none comes from a path that stands.
    ASSERT_EQ(hd_videocap_pull_out_buf(path, &frame, 1000), 0);
    SOC_VIDEO_FRAME second;
    // This pull is expected to run out, so it waits 60 ms and not the 1000 of those that succeed.
    EXPECT_NE(hd_videocap_pull_out_buf(path, &second, 60), 0);
    EXPECT_EQ(hd_videocap_close(path), 0);
    EXPECT_EQ(hd_videocap_release_out_buf(path, &frame), 0) << "also during a restart";
    EXPECT_EQ(hd_videocap_open(inputId, outputId, &path), 0);
    EXPECT_NE(hd_videocap_pull_out_buf(path, &frame, 60), 0);
    EXPECT_EQ(hd_videocap_start(path), 0);
    EXPECT_EQ(hd_videocap_pull_out_buf(path, &frame, 1000), 0);
}

TEST_F(BoardCapture, TurnedAndInfraredCamerasSeeTheSameScene)
{
    // The four turns are pulled one after the other, so the scene has to hold still for their
    // pictures to be comparable.
    board::setSquareMoving(false);
    board::setFaces({{.x = 500, .y = 600, .size = 200, .identity = 7}});
    constexpr u32 directions[] = {0, SOC_TURN_90, SOC_TURN_180, SOC_TURN_270};
    u32 path = open(0, 1);
    u32 infrared = open(1, 1, SOC_CAPTURE_INFRARED | SOC_CAPTURE_SHDR);

    std::vector<u8> seen[4];
    SOC_VIDEO_FRAME frame;
    for (u32 turn = 0; turn < 4; turn++) {
        board::hardware().sensors[0].rotation = turn;
        board::hardware().sensors[1].rotation = turn;
        // Turns 1 and 3 are quarter turns, which swap the sides of the upright picture.
        u32 width = turn & 1 ? 1080 : 1920;
        u32 height = turn & 1 ? 1920 : 1080;
        seen[turn] = nextUpright(path, width, height, directions[turn], frame);
        EXPECT_EQ(frame.width, 1920U);
        EXPECT_EQ(board::shownTime(seen[turn].data(), width, height, width), frame.timeUs / 1000);

        auto grey = nextUpright(infrared, width, height, directions[turn], frame);
        // The infrared camera sees the scene 44 pixels further right. The last sample, at width -
        // 100, is looked up at width - 56 and so stays on its row.
        size_t line = size_t(width) * 700;
        for (u32 x : {100U, 505U, 600U, width - 100})
            EXPECT_EQ(grey[line + x + 44], seen[turn][line + x]) << turn << " at " << x;
        // The first chroma byte follows the width times height luma bytes; 128 is neutral, so the
        // picture is grey.
        EXPECT_EQ(grey[size_t(width) * height], 128);
    }
    // Everything below the time is alike from either side of a half turn.
    size_t below = 1920 * 60;
    EXPECT_TRUE(
        std::equal(seen[0].begin() + below, seen[0].end() - 1920 * 540, seen[2].begin() + below));
    // The same for the narrower pictures: 60 rows scaled by 1080 / 1920 are 33.75, hence 34. The
    // range ends at row 1920, where the luma does.
    EXPECT_TRUE(std::equal(seen[1].begin() + 1080 * 34, seen[1].begin() + 1080 * 1920,
                           seen[3].begin() + 1080 * 34));
}

TEST_F(BoardCapture, ShowsATestsOwnPicture)
{
    // Luma and chroma are all 77, so both a pixel in the middle and the last chroma byte must show
    // it after scaling.
    board::setScenePicture(std::vector<u8>(16 * 16 * 3 / 2, 77), 16, 16);
    SOC_VIDEO_FRAME frame;
    u32 path = open(0, 1);
    auto nv12 = nextUpright(path, 192, 108, 0, frame);
    EXPECT_EQ(nv12[192 * 50 + 100], 77);
    EXPECT_EQ(nv12.back(), 77);
}

TEST_F(BoardCapture, SettingsOutliveCloseAndOpen)
{
    u32 path = open(0, 4);
    SOC_CAPTURE_IN in = {0, 1, 30, 1920, 1080, 0, 1};
    ASSERT_EQ(hd_videocap_set(path, HD_VIDEOCAP_PARAM_IN, &in), 0);
    EXPECT_EQ(hd_videocap_stop(path), 0);
    EXPECT_EQ(hd_videocap_close(path), 0);
    EXPECT_NE(hd_videocap_start(path), 0);
    u32 again = 0;
    EXPECT_EQ(hd_videocap_open(inputId, outputId, &again), 0);
    EXPECT_EQ(again, path);
    SOC_CAPTURE_IN kept = {};
    EXPECT_EQ(hd_videocap_get(path, HD_VIDEOCAP_PARAM_IN, &kept), 0);
    EXPECT_EQ(memcmp(&kept, &in, sizeof(in)), 0);

    SOC_CAPTURE_STATUS before = {}, after = {};
    ASSERT_EQ(hd_videocap_start(path), 0);
    ASSERT_EQ(hd_videocap_get(controlId, SOC_CAPTURE_STATUS_PARAM, &before), 0);
    board::advanceClock(1000);
    ASSERT_EQ(hd_videocap_get(controlId, SOC_CAPTURE_STATUS_PARAM, &after), 0);
    // The 1000 ms add at least 30 counts; the clock also runs on by itself, so there may be more.
    EXPECT_GE(after.vdCount, before.vdCount + 30);
}

TEST_F(BoardCapture, FeedsWhatIsBoundToIt)
{
    constexpr u32 processingInput = 0x24000100;
    u32 path = open(1, 0);
    EXPECT_FALSE(board::sourceOf(processingInput));
    ASSERT_EQ(hd_videocap_bind(outputId, processingInput), 0);
    ASSERT_EQ(hd_videocap_bind(path, processingInput), 0); // takes the other one's place
    EXPECT_NE(hd_videocap_bind(processingInput, outputId), 0);

    auto source = board::sourceOf(processingInput);
    ASSERT_TRUE(source);
    EXPECT_EQ(source->unit, board::Unit::Capture);
    EXPECT_EQ(source->device, 1U);
    SOC_VIDEO_FRAME frame = {};
    EXPECT_TRUE(board::waitForFrame(source->device, 1, 1000));
    EXPECT_TRUE(board::takeNewestFrame(source->device, frame));
    // A taken frame comes with a hold on its block, which the taker has to drop.
    EXPECT_TRUE(board::dropBlock(frame.block));

    // Names camera 1 by its output id, where the bind above used the opened path; both mean the
    // same source.
    EXPECT_EQ(hd_videocap_unbind(outputId + step), 0);
    EXPECT_FALSE(board::sourceOf(processingInput));
    hd_videocap_stop(path);
    EXPECT_FALSE(board::takeNewestFrame(1, frame));
}

} // namespace
