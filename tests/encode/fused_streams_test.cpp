// Fused pictures on their whole road: from both cameras through host commands into a stream.
#include "board/capture/control.h"
#include "board/memory/control.h"
#include "dsp/capture.h"
#include "dsp/fusion.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/wait.h"
#include "vproc/eif_drv.h"
#include "vproc/fusion/eif_mod.h"

namespace {

constexpr u32 bars = 8;
// The bars from left to right, as luma here and as the blue plane below. 128 in the blue plane
// means no colour.
constexpr u32 barLuma[bars] = {180, 162, 131, 112, 84, 65, 35, 16};
constexpr u32 barBlue[bars] = {128, 44, 156, 72, 184, 100, 212, 128};
// In a stream 720 wide from a camera 1080 wide this is 720 * 44 / 1080 = 29 pixels; 1280 from 1920
// gives 29 too, and their blue planes, half as wide, 14.
constexpr u32 infraredShift = 44; // pixels of the camera

bool isNear(u32 a, u32 b)
{
    // Adding on both sides keeps the unsigned values from wrapping, as a - b would. Differences up
    // to 11 pass: 16 and 27 are near, 16 and 28 are not.
    return a < b + 12 && b < a + 12;
}

/** Whether all edges of a plane lie so many camera pixels to the right of the visible ones. */
bool hasEdges(const std::vector<u8> &plane, u32 width, u32 height, const u32 (&values)[bars],
              u32 cameraWidth, u32 shift)
{
    // One line at a quarter of the height is enough, since the bars are upright.
    const u8 *line = plane.data() + height / 4 * width;
    const u32 aside = width / 64;
    for (u32 edge = 1; edge < bars; edge++) {
        // With width 1280 and a shift of 29, the first edge lies at 160 + 29 = 189 and is probed
        // at 169 and 209. In a picture without shift, 169 is already in the second bar, 162
        // instead of 180, and fails. The shift must stay larger than aside for this to tell the
        // two apart.
        u32 x = width * edge / bars + width * shift / cameraWidth;
        if (!isNear(line[x - aside], values[edge - 1]) || !isNear(line[x + aside], values[edge]))
            return false;
    }
    return true;
}

// Other is a picture whose edges fit neither camera, such as one in the middle of a change.
enum Shown { Live, Fused, Other };

class FusedStream : public testing::TestWithParam<u32> {
protected:
    // The parameter is the board's number. It decides the camera's width, which hasEdges needs,
    // and whether the stream is upright or lying.
    FusedStream() : host(GetParam(), 5), cameraWidth(GetParam() == 108 ? 1080 : 1920)
    {
        board::setFaces({});
        board::setCode({});
        ENCODER_PARAM param = {};
        param.resolution = GetParam() == 108 ? ENCODER_RES_720X1280 : ENCODER_RES_1280X720;
        EXPECT_EQ(host.configure(0, MAIN_STREAM_CHN, param), 0);
    }

    /** Whether the stream shows this, once the pictures that are under way have come. */
    bool shows(Shown wanted)
    {
        // Each round waits for four more frames, so a change has about 32 frames to reach the
        // stream.
        for (u32 i = 0; i < 8; i++)
            if (newest() == wanted)
                return true;
        return false;
    }

    Shown newest()
    {
        EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 4));
        auto pictures = host.pictures(0, MAIN_STREAM_CHN);
        const auto &last = pictures[pictures.size() - 2]; // of the newest some parts may lack
        // Luma and blue must both have their edges at the same shift. The blue plane is half as
        // large each way, but its shift still counts in camera pixels because hasEdges scales it
        // by the plane's width.
        auto has = [&](u32 shift) {
            return hasEdges(last.luma, last.width, last.height, barLuma, cameraWidth, shift) &&
                   hasEdges(last.blue, last.width / 2, last.height / 2, barBlue, cameraWidth,
                            shift);
        };
        return has(infraredShift) ? Fused : has(0) ? Live : Other;
    }

    static i32 enable(u32 value)
    {
        return TestHost::send(HOST_CMD_EIF_SET_PARAM, 0, EIF_SET_PARAM{value, 7});
    }

    /** Lets time pass until streams change over. */
    static bool changesTo(Shown wanted)
    {
        // Each poll moves the board's clock on, so fusion's own waiting time passes quickly. Only
        // Fused expects fusion to run; any other value waits for its end.
        return waitUntil([&] {
            board::advanceClock(100);
            return dsp::isFusing() == (wanted == Fused);
        });
    }

    EncoderHost host;
    u32 cameraWidth;
};

} // namespace

TEST_P(FusedStream, HasTheInfraredCamerasDetailAndTheVisibleOnesColours)
{
    // Fusion runs before the stream is started here; the next test starts them the other way
    // round.
    board::setFusionStatus(0, 2);
    EXPECT_EQ(enable(1), 0);
    ASSERT_TRUE(changesTo(Fused));
    // On boards with frame distribution the stream now lends its channel to fusion.
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE), 0);
    EXPECT_TRUE(shows(Fused));
    // Fusion gives back its own channel of the visible camera, since it can now use the stream's.
    EXPECT_TRUE(waitUntil([] { return !gEifMod.visibleChannel; }));

    board::setFusionStatus(0, 0);
    ASSERT_TRUE(changesTo(Live));
    EXPECT_TRUE(shows(Live));
}

TEST_P(FusedStream, GoesOnWhateverEndsFusion)
{
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE), 0);
    EXPECT_TRUE(shows(Live));
    board::setFusionStatus(0, 2);
    EXPECT_EQ(enable(1), 0);
    ASSERT_TRUE(changesTo(Fused));
    EXPECT_EQ(enable(0), 0);
    // No clock is advanced and nothing is waited for: switching off has to work within the
    // command.
    EXPECT_FALSE(dsp::isFusing()) << "at once";
    EXPECT_EQ(enable(1), 0);
    EXPECT_EQ(enable(0), 0);
    EXPECT_EQ(enable(1), 0);
    // The last command switched fusion on, but the clock has stood still since, so the picture is
    // still live. Only changesTo below lets the time pass that fusion needs.
    EXPECT_TRUE(shows(Live));
    ASSERT_TRUE(changesTo(Fused));
    EXPECT_TRUE(shows(Fused));

    // Without the second camera's pictures fusion ends by itself, although it is still enabled.
    // That is why it comes back below without another command.
    EXPECT_EQ(host.send(HOST_CMD_CAPT_STOP, 1), 0);
    EXPECT_TRUE(waitUntil([] { return !dsp::isFusing(); }));
    EXPECT_TRUE(shows(Live));
    EXPECT_EQ(host.send(HOST_CMD_CAPT_START, 1), 0);
    ASSERT_TRUE(changesTo(Fused));
    EXPECT_TRUE(shows(Fused));
}

// One with pictures from the frame distribution, one with the latest ones.
INSTANTIATE_TEST_SUITE_P(Boards, FusedStream, testing::Values(108, 125),
                         testing::PrintToStringParamName());

TEST(FusedSnapshots, AreOnlyTheVisibleCameras)
{
    EncoderHost host(125, 5, keepPicture);
    board::setFusionStatus(0, 2);
    ASSERT_EQ(host.send(HOST_CMD_EIF_SET_PARAM, 0, EIF_SET_PARAM{1, 7}), 0);
    ASSERT_TRUE(waitUntil([] {
        board::advanceClock(100);
        return dsp::isFusing();
    }));
    // The cameras are asked one after the other, and each event is awaited before the next
    // command, so a picture can't be taken for the other camera's.
    for (u32 camera : {0, 1}) {
        JPEG_SNAP_PARAM param = {};
        param.width = 640;
        param.height = 480;
        param.quality = 90;
        ASSERT_EQ(host.send(HOST_CMD_JPEG_START, camera, param), 0);
        const HostEvent event = host.waitFor(STREAM_ELEMENT_JPEG_PIC);
        ASSERT_EQ(event.info.channel, camera);
        const test::DecodedPicture picture = decodeJpeg(event.payload);
        ASSERT_FALSE(picture.blue.empty());
        // The blue plane is 320 wide, so a bar is 40 wide and column 640 * 3 / 32 = 60 is the
        // middle of the second one, in row 60. The visible camera has 44 there, the infrared one
        // 128; a fused picture in its place would show the colour.
        const u32 inSecondBar = picture.blue[picture.width / 2 * 60 + picture.width * 3 / 32];
        EXPECT_NEAR(inSecondBar, camera == 0 ? barBlue[1] : 128, 6) << camera;
    }
}
