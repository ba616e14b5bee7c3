// Single pictures as open-platform clients get them: read in place, by the addresses and line
// offsets that they are told.
#include <filesystem>
#include <string>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"
#include "tests/vproc/consumer.h"
#include "vproc/zorflow_drv.h"
#include "vproc/zorflow_tsk.h"

namespace {

// The fields that are not set here stay zero. A width and height of 0 ask for the camera's own
// size.
DUZADAVO_VIDEO_FRAME request(u32 camera, u32 width, u32 height)
{
    DUZADAVO_VIDEO_FRAME frame = {};
    frame.chan = camera;
    frame.width = width;
    frame.height = height;
    return frame;
}

// Goes by the address and stride that came with the picture, for each plane separately, so a wrong
// value in either shows up as wrong pixels.
const u8 *rowOf(const DUZADAVO_VIDEO_FRAME &frame, u32 plane, u32 y)
{
    return reinterpret_cast<const u8 *>(frame.vaddr[plane]) + y * frame.stride[plane];
}

// The parts are u32 although the picture holds bytes, because a stream would print bytes as
// characters.
struct Pixel {
    u32 y, u, v;
    bool operator==(const Pixel &) const = default;
};

// GoogleTest finds this by its name and argument type and uses it when a comparison fails.
void PrintTo(const Pixel &pixel, std::ostream *out)
{
    *out << "{" << pixel.y << ", " << pixel.u << ", " << pixel.v << "}";
}

Pixel pixelAt(const DUZADAVO_VIDEO_FRAME &frame, u32 x, u32 y)
{
    const u8 *pair = rowOf(frame, 1, y / 2) + x / 2 * 2;
    return {rowOf(frame, 0, y)[x], pair[0], pair[1]};
}

// Works for pictures of 1920 x 1080 only, since that size is passed on whatever the frame says.
u32 timeIn(const DUZADAVO_VIDEO_FRAME &frame)
{
    return board::shownTime(rowOf(frame, 0, 0), 1920, 1080, frame.stride[0]);
}

class Lending : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(host.start(), 0);
        // The scene is made still and the infrared shift taken out before the cameras start, so
        // both cameras show the same bars in the same places.
        board::setSquareMoving(false);
        board::setInfraredShift(0);
        ASSERT_EQ(host.startCameras(), 0);
    }

    TestHost host{125};
};

} // namespace

TEST_F(Lending, ShowsThePartOfTheSceneThatFits)
{
    // The crop is the largest part of 1920 x 1080 with the shape of the request, cut from the
    // middle. For 640 x 480 it is 1080 * 4 / 3 = 1440 wide, which leaves 240 on each side. For
    // 1080 x 1920 it is 607.5 wide, cut to 607, and begins at 656.
    struct {
        u32 width, height, cropLeft, cropWidth;
    } constexpr cases[] = {
        {640, 480, 240, 1440},
        {1080, 1920, 656, 607},
        {962, 540, 0, 1920}, // lines that are no multiple of 4
        {1920, 1080, 0, 1920},
    };
    for (u32 camera : {0, 1}) {
        // Without a size the client gets the camera's own.
        DUZADAVO_VIDEO_FRAME whole = request(camera, 0, 0);
        ASSERT_EQ(duzadavo_video_getFrame(&whole), 0);
        // The length stays 0 when no size was asked for, unlike the sized requests below.
        EXPECT_EQ(whole.datalen, 0U);
        Pixel bars[8];
        for (u32 bar = 0; bar < 8; bar++) {
            // Each of the eight bars is 240 wide, and 120 more is its middle. These pixels serve
            // as the reference for the scaled pictures.
            bars[bar] = pixelAt(whole, bar * 240 + 120, 900);
            EXPECT_EQ(bars[bar].y, barLuma[bar]) << camera;
        }
        EXPECT_EQ(duzadavo_video_release(&whole), 0);

        for (auto [width, height, cropLeft, cropWidth] : cases) {
            DUZADAVO_VIDEO_FRAME frame = request(camera, width, height);
            ASSERT_EQ(duzadavo_video_getFrame(&frame), 0);
            // One byte of brightness for each pixel and half a byte of colour: 640 x 480 gives
            // 460800.
            EXPECT_EQ(frame.datalen, width * height * 3 / 2);
            // Both kinds of address must put the colour plane at the same distance from the first
            // one.
            EXPECT_EQ(frame.paddr[1] - frame.paddr[0], frame.vaddr[1] - frame.vaddr[0]);
            for (u32 bar = 0; bar < 8; bar++) {
                u32 middle = bar * 240 + 120;
                // Bars whose middle is cut away are passed over. At 640 x 480 the crop runs from
                // 240 to 1679, so the first bar (120) and the last (1800) drop out.
                if (middle < cropLeft || middle >= cropLeft + cropWidth)
                    continue;
                // Turns a place in the scene into one in the small picture. Bar 1 at 640 x 480 has
                // its middle at 360, so x = 120 * 640 / 1440 = 53.
                u32 x = (middle - cropLeft) * width / cropWidth;
                // The last line is looked at too, because an error in the line offset grows with
                // each line.
                for (u32 y : {height / 2, height - 1})
                    EXPECT_EQ(pixelAt(frame, x, y), bars[bar])
                        << width << " x " << height << " at " << x << ", " << y;
            }
            EXPECT_EQ(duzadavo_video_release(&frame), 0);
        }
    }
}

TEST_F(Lending, APictureStaysUntilItIsGivenBack)
{
    DUZADAVO_VIDEO_FRAME held = request(0, 0, 0);
    ASSERT_EQ(duzadavo_video_getFrame(&held), 0);
    const u32 heldTime = timeIn(held);
    EXPECT_GT(heldTime, 0U);
    DUZADAVO_VIDEO_FRAME second = request(0, 640, 480);
    // One picture for each camera can be out at a time, and another size makes no difference.
    EXPECT_EQ(duzadavo_video_getFrame(&second), -1);
    EXPECT_EQ(test::logged("Zorflow: Please Release Frame First!"), 1U);

    EXPECT_TRUE(waitUntil([&] { // the other camera goes on meanwhile
        DUZADAVO_VIDEO_FRAME other = request(1, 1920, 1080);
        EXPECT_EQ(duzadavo_video_getFrame(&other), 0);
        u32 time = timeIn(other);
        EXPECT_EQ(duzadavo_video_release(&other), 0);
        // Camera 1 has to show a time more than 500 past the held picture, so there was plenty of
        // time for camera 0 to overwrite it.
        return time > heldTime + 500;
    }));
    EXPECT_EQ(timeIn(held), heldTime);
    EXPECT_EQ(duzadavo_video_release(&held), 0);
    EXPECT_EQ(duzadavo_video_release(&held), -1);
    EXPECT_EQ(test::logged("Zorflow: Get Frame Already Release!"), 1U);
    ASSERT_EQ(duzadavo_video_getFrame(&held), 0);
    EXPECT_GT(timeIn(held), heldTime + 250) << "the newest one, not the next in a queue";
}

TEST_F(Lending, RefusesWhatDoesNotFitAndGoesOn)
{
    const auto before = board::memoryUse();
    // The products matter as much as the sides. 65536 * 65536 is 0 in 32 bits and ~0U * ~0U is 1,
    // so a check of the wrapped area would let both through. 1 x 3000000 and its reverse have more
    // pixels than 1920 x 1080.
    constexpr std::pair<u32, u32> sizes[] = {
        {1920, 1200}, {65536, 65536}, {1, 3000000}, {3000000, 1}, {~0U, ~0U}};
    for (auto [width, height] : sizes) {
        DUZADAVO_VIDEO_FRAME frame = request(0, width, height);
        EXPECT_EQ(duzadavo_video_getFrame(&frame), -1) << width << " x " << height;
    }
    // A camera that is not there is refused for both calls.
    DUZADAVO_VIDEO_FRAME third = request(2, 640, 480);
    EXPECT_EQ(duzadavo_video_getFrame(&third), -1);
    EXPECT_EQ(duzadavo_video_release(&third), -1);

    DUZADAVO_VIDEO_FRAME frame = request(0, 640, 480);
    for (const char *call : {"hd_gfx_copy", "hd_gfx_scale", "hd_videoproc_pull_out_buf"}) {
        board::failNext(call);
        EXPECT_EQ(duzadavo_video_getFrame(&frame), -1) << call;
        // The retry succeeds without a release in between, so a failed get must not count as a
        // picture that is out.
        EXPECT_EQ(duzadavo_video_getFrame(&frame), 0) << call;
        EXPECT_EQ(duzadavo_video_release(&frame), 0);
    }
    EXPECT_EQ(board::memoryUse().blocks, before.blocks);
}

TEST_F(Lending, ClientsHavePicturesOfTheirOwn)
{
    const auto before = board::memoryUse();
    board::failNext("hd_common_mem_get_block");
    // An init that fails for lack of memory must leave client 7 free to try again.
    EXPECT_EQ(Zorflow_drvInit(7), -1);
    ASSERT_EQ(Zorflow_drvInit(7), 0);
    DUZADAVO_VIDEO_FRAME first = request(0, 0, 0), second = first;
    EXPECT_EQ(FUN_HOST_CMD_ZORFLOW_GET_YUV(0, 0, &first), 0);
    EXPECT_EQ(FUN_HOST_CMD_ZORFLOW_GET_YUV(7, 0, &second), 0);
    // Both clients hold a picture of camera 0 at the same time, in different memory.
    EXPECT_NE(first.paddr[0], second.paddr[0]);
    EXPECT_EQ(FUN_HOST_CMD_ZORFLOW_PUT_YUV(7, 0, &second), 0);
    EXPECT_EQ(FUN_HOST_CMD_ZORFLOW_GET_YUV(8, 0, &second), -1) << "no such client";

    // One that leaves and comes back finds its place taken, and gets another one.
    EXPECT_EQ(Zorflow_drvDeInit(0), 0);
    EXPECT_EQ(Zorflow_drvInit(8), 0);
    EXPECT_EQ(Zorflow_drvInit(0), 0);
    EXPECT_EQ(FUN_HOST_CMD_ZORFLOW_GET_YUV(8, 0, &second), 0);
    EXPECT_EQ(FUN_HOST_CMD_ZORFLOW_GET_YUV(0, 0, &first), 0);
    EXPECT_NE(first.paddr[0], second.paddr[0]);
    EXPECT_EQ(Zorflow_drvDeInit(7), 0);
    EXPECT_EQ(Zorflow_drvDeInit(8), 0);
    // Client 0 is back and 7 and 8 are gone, so the number of blocks is what it was at the start.
    EXPECT_EQ(board::memoryUse().blocks, before.blocks);

    // After the last one the cameras' channels are free, and everything can begin again.
    EXPECT_EQ(ZorFlow_tskDeInit(), 0);
    // Ending the task also frees the four blocks that were there before this test did anything.
    // Until the next init, pictures are refused, and so is a second end.
    EXPECT_EQ(board::memoryUse().blocks, before.blocks - 4);
    EXPECT_EQ(duzadavo_video_getFrame(&first), -1);
    EXPECT_EQ(ZorFlow_tskDeInit(), -1);
    EXPECT_EQ(ZorFlow_tskInit(), 0);
    EXPECT_EQ(duzadavo_video_getFrame(&first), 0);
}

TEST_F(Lending, SavesWhatItLends)
{
    // The text is taken by value because the call gets a pointer to writable characters.
    auto shell = [](std::string text) { return Zorflow_drvProcProcess(text.data()); };
    EXPECT_EQ(shell("SAVEDATA 0 1"), 0);
    // Upper and lower case do not matter in the command. A camera that does not exist is reported
    // in the log while the result stays 0.
    EXPECT_EQ(shell("saveData 2 1"), 0); // logged
    EXPECT_EQ(test::logged("Zorflow channel need create first!"), 1U);
    // The value after the type is missing here; with it, the same command succeeds below.
    EXPECT_EQ(shell("log 0"), -1);
    for (const char *type : {"0", "1", "2", "3"})
        EXPECT_EQ(shell(std::string("log ") + type + " 1"), 0);
    DUZADAVO_VIDEO_FRAME frame = request(0, 640, 480);
    ASSERT_EQ(duzadavo_video_getFrame(&frame), 0);
    EXPECT_EQ(duzadavo_video_release(&frame), 0);
    std::string name = "/mnt/sd/pic/YUV_chan[0]_frmNum[" + std::to_string(frame.frameNum) +
                       "]_timeStamp[" + std::to_string(frame.timestamp) + "]_w[640]_h[480].yuv";
    // The name is built from the number and timestamp the client was given. The size is 640 * 480
    // * 3 / 2, and file_size throws if there is no such file.
    EXPECT_EQ(std::filesystem::file_size(board::machinePath(name)), 460800U);
}

TEST(LendingElsewhere, OtherBoardsLendNone)
{
    TestHost host(108);
    // The start itself succeeds on this board, so the two refusals come from the lending calls.
    ASSERT_EQ(host.start(), 0);
    DUZADAVO_VIDEO_FRAME frame = request(0, 0, 0);
    EXPECT_EQ(duzadavo_video_getFrame(&frame), -1);
    EXPECT_EQ(duzadavo_video_release(&frame), -1);
}
