// The display output: its paths, masks and standby, and how the pictures of channels come together.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <optional>
#include <thread>

#include "board/device/control.h"
#include "board/display/control.h"
#include "board/memory/control.h"
#include "display/disp_dev.h"
#include "display/disp_picture.h"
#include "display/output/disp_draw_drv.h"
#include "display/output/disp_hal.h"
#include "display/output/disp_mask.h"
#include "display/output/disp_merge.h"
#include "display/output/disp_standby.h"
#include "platform/clock.h"
#include "platform/status.h"
#include "soc/start.h"
#include "tests/support/test_frame.h"
#include "tests/support/test_host.h"

namespace {

constexpr u32 width = 320, height = 160;
// Luma first, then the two chroma bytes in the order they have in memory.
constexpr Colour black = {0, 128, 128}, red = {80, 90, 240}, green = {140, 50, 30},
                 blue = {40, 240, 110};

class Output : public testing::Test {
protected:
    // These tests call the output functions directly and do not start the host, so the video
    // output has to be initialised here.
    Output()
    {
        host.para.dispDevCnt = 2;
        hd_videoout_init();
    }

    // All other parameters stay zero. The height can be chosen because it decides the mode for
    // CVBS.
    static i32 create(u32 voDev, u32 eVoDev, u32 h = height)
    {
        DISP_HAL_DEV_PRM prm = {};
        prm.width = width;
        prm.height = h;
        prm.eVoDev = eVoDev;
        return Disp_halCreateDev(voDev, &prm);
    }

    static u32 direction() { return board::displayState(0).input.direction; }

    TestHost host{108};
};

} // namespace

TEST_F(Output, IsOfTheTypeThatTheHostNames)
{
    // For CVBS the height picks the mode: 576 lines give 1 and 480 give 0.
    struct {
        u32 eVoDev, height, type, mode;
    } const cases[] = {
        {DISP_OUT_HDMI, 1080, 3, 34}, {DISP_OUT_CVBS, 576, 5, 1}, {DISP_OUT_CVBS, 480, 5, 0},
        {DISP_OUT_MIPI, 480, 0, 0},   {DISP_OUT_LCD, 600, 8, 0},
    };
    // Not 0, so the 0 that HDMI answers must have been written by the call.
    u32 phyAddr = 1;
    for (const auto &test : cases) {
        ASSERT_EQ(create(0, test.eVoDev, test.height), 0);
        const SOC_OUTPUT_MODE mode = board::displayState(0).mode;
        EXPECT_EQ(mode.type, test.type);
        EXPECT_EQ(mode.mode, test.mode);
        EXPECT_EQ(direction(), test.eVoDev == DISP_OUT_HDMI ? 0 : 0x10000000U);
        if (test.eVoDev == DISP_OUT_HDMI) {
            EXPECT_EQ(Disp_halGetFbPhyAddr(0, &phyAddr), 0);
            EXPECT_EQ(phyAddr, 0U) << "no framebuffer";
        }
    }
    // The last case left an LCD on display 0, and that has a framebuffer, unlike HDMI.
    EXPECT_EQ(Disp_halGetFbPhyAddr(0, &phyAddr), 0);
    EXPECT_NE(phyAddr, 0U);
    // With dispDevCnt 2 the displays are 0 and 1.
    EXPECT_EQ(create(2, DISP_OUT_LCD), -1);
}

// Else the host would go on to draw into memory that nobody sees.
TEST_F(Output, StaysTheSameWhenItIsCreatedAgain)
{
    // The first attempt fails in the driver. The next one must find nothing half made in its way.
    board::failNext("vendor_videoout_set 1");
    EXPECT_EQ(create(0, DISP_OUT_LCD), -1);
    ASSERT_EQ(create(0, DISP_OUT_LCD), 0);
    ASSERT_EQ(Disp_halEnableChn(0), 0);
    // A copy, since the next create works on the same global entry.
    const DISP_HAL_DEV_PRM first = g_stDispHalDev[0];
    // Twice as high, and still the path and the framebuffer address are kept. The display itself
    // is stopped by it and has to be enabled again.
    ASSERT_EQ(create(0, DISP_OUT_LCD, 2 * height), 0);
    EXPECT_EQ(g_stDispHalDev[0].voutpath, first.voutpath);
    EXPECT_EQ(g_stDispHalDev[0].fbPhyAddr, first.fbPhyAddr);
    EXPECT_FALSE(board::displayState(0).isRunning);
    ASSERT_EQ(create(1, DISP_OUT_LCD), 0);
    EXPECT_NE(g_stDispHalDev[1].voutpath, first.voutpath);
}

TEST_F(Output, TurnsAndMirrorsThePicture)
{
    ASSERT_EQ(create(0, DISP_OUT_LCD), 0);
    // The board's rotation is read when the channel is enabled, so it has to be set before that.
    g_stDspStatus.voRotate[0] = 3;
    ASSERT_EQ(Disp_halEnableChn(0), 0);
    EXPECT_EQ(direction(), SOC_MIRROR_X | SOC_TURN_270);
    // Mirroring and turning are kept apart: this changes the mirror bits and leaves the turn, and
    // Disp_halRotateChn does the reverse.
    EXPECT_EQ(Disp_halMirrorChn(0, 2), 0);
    EXPECT_EQ(direction(), SOC_MIRROR_Y | SOC_TURN_270);
    EXPECT_EQ(Disp_halRotateChn(0, 1), 0);
    EXPECT_EQ(direction(), SOC_MIRROR_Y | SOC_TURN_90);
    // A value that names no mirror direction switches mirroring off instead of being refused. An
    // unknown rotation, in contrast, is an error.
    EXPECT_EQ(Disp_halMirrorChn(0, 7), 0);
    EXPECT_EQ(direction(), SOC_TURN_90);
    EXPECT_EQ(Disp_halRotateChn(0, 4), -1);

    const SAL_CROP window = {0, 0, width, height};
    // The picture is turned by 90 degrees at this point, so the input is 160 wide while the window
    // on the display keeps its 320.
    EXPECT_EQ(Disp_halSetPath(0, &window), 0);
    EXPECT_EQ(board::displayState(0).input.width, height);
    EXPECT_EQ(board::displayState(0).window.width, width);

    EXPECT_EQ(Disp_halEnableChn(0), 0) << "runs already";
    EXPECT_EQ(direction(), SOC_TURN_90);
    // The rotation set at run time is lost with the stop, and the next start goes back to 270
    // degrees. The mirror setting remains off.
    EXPECT_EQ(Disp_halDisableChn(0), 0);
    EXPECT_EQ(Disp_halEnableChn(0), 0);
    EXPECT_EQ(direction(), SOC_TURN_270) << "a start takes the board's rotation";

    ASSERT_EQ(create(0, DISP_OUT_LCD), 0);
    // The display is created but not started. The path already counts on the quarter turn that the
    // start will take from the board.
    EXPECT_EQ(Disp_halSetPath(0, &window), 0);
    EXPECT_EQ(board::displayState(0).input.width, height) << "as the start will turn it";
}

TEST_F(Output, DrawsBoxesAndHidesThoseThatAreTooSmall)
{
    ASSERT_EQ(create(0, DISP_OUT_LCD), 0);
    ASSERT_EQ(create(1, DISP_OUT_LCD), 0);
    // A case without a mask expects the box to be hidden. In the first one 13, 22 and 25 are
    // rounded down to multiples of 4, giving 12, 20 and 24, and the thickness 3 becomes 2. The
    // gaps are 100 - 2 * 20 = 60 and 120 - 2 * 25 = 70, rounded to 68. The others have a width
    // below two strokes, a thickness of 20 above the stroke of 18, and a gap of 42 - 40 = 2 that
    // rounds to 0.
    struct {
        const char *name;
        DISP_FACE_CORNER_PRM prm; // x, y, w, h, thick, vertical and horizontal stroke, colour
        std::optional<SOC_MASK> mask;
    } const cases[] = {
        {"rounded", {0, 0, 13, 22, 100, 120, 3, 25, 20, 1}, {{1, 12, 20, 20, 60, 24, 68, 2, 2}}},
        {"narrow", {0, 0, 13, 22, 30, 120, 3, 25, 20, 1}, {}},
        {"thick", {0, 0, 13, 22, 100, 120, 20, 25, 18, 1}, {}},
        {"without a gap", {0, 0, 13, 22, 42, 120, 3, 25, 20, 1}, {}},
    };
    for (const auto &test : cases) {
        // Puts a visible box into the same place first, so that a box that is too small has to
        // remove it and not merely fail to appear.
        ASSERT_EQ(Disp_halDrawFaceCorner(1, 4, &cases[0].prm), 0);
        ASSERT_EQ(Disp_halDrawFaceCorner(1, 4, &test.prm), 0);
        const board::Mask mask = board::displayState(1).masks[4];
        EXPECT_EQ(mask.isShown, test.mask.has_value()) << test.name;
        // Without an expected mask the box is compared with itself, and only isShown counts.
        const SOC_MASK wanted = test.mask.value_or(mask.box);
        EXPECT_EQ(memcmp(&mask.box, &wanted, sizeof(wanted)), 0) << test.name;
    }
    const DISP_FACE_CORNER_PRM &box = cases[0].prm;
    // Boxes 0 to 4 exist on each display, so 5 is the first to be refused.
    EXPECT_EQ(Disp_halDrawFaceCorner(1, 0, &box), 0);
    EXPECT_EQ(Disp_halDrawFaceCorner(1, 5, &box), -1);
    EXPECT_EQ(Disp_halDrawFaceCorner(2, 0, &box), -1);
    EXPECT_EQ(Disp_halStopFaceCorner(1, -2), -1);
    EXPECT_EQ(Disp_halStopFaceCorner(1, 5), -1);
    EXPECT_TRUE(board::displayState(1).masks[0].isShown);
    // -1 stands for all boxes of the display; any other negative number is an error.
    EXPECT_EQ(Disp_halStopFaceCorner(1, -1), 0);
    EXPECT_FALSE(board::displayState(1).masks[0].isShown);
    // Answered before the arguments are looked at: neither the numbers nor the null pointer matter
    // then.
    host.para.dispDevCnt = 0;
    EXPECT_EQ(Disp_halDrawFaceCorner(9, 9, nullptr), 0) << "a board without a display";
}

TEST(BoxPlaces, FollowThePicture)
{
    auto isAt = [](const SAL_CROP &rect, const SAL_CROP &place) {
        return rect.left == place.left && rect.top == place.top && rect.width == place.width &&
               rect.height == place.height;
    };
    constexpr SAL_CROP first = {10, 20, 30, 40}, window = {8, 20, 40, 40};
    SAL_CROP rect = first;
    // The distance to the right edge becomes the left one: 100 - 10 - 30 = 60.
    EXPECT_EQ(Disp_drvCalPosAfterMirror(100, &rect), 0);
    EXPECT_TRUE(isAt(rect, {60, 20, 30, 40}));
    // The mirrored box ends at 90, but the window only reaches from 8 to 48.
    EXPECT_EQ(Disp_drvCalPosAfterCrop(&window, &rect), -1) << "reaches out";
    rect = first;
    // The result counts from the window's corner: 10 - 8 = 2 and 20 - 20 = 0.
    EXPECT_EQ(Disp_drvCalPosAfterCrop(&window, &rect), 0);
    EXPECT_TRUE(isAt(rect, {2, 0, 30, 40}));

    // In a picture of 100 x 200, which is turned and turned back.
    for (u32 rotation : {0, 1, 2, 3}) {
        // The size of the turned picture: 100 x 200, or 200 x 100 after a quarter turn.
        const u32 width = rotation % 2 ? 200 : 100, height = 300 - width;
        // In 100 x 200 these fractions are 10, 20, 30 and 40, the same box as first.
        NORM_RECT turned = {0.1, 0.1, 0.3, 0.2};
        ASSERT_EQ(Disp_drvCalPosAfterRotate(rotation, &turned), 0);
        // Rounded, because a product such as 0.7 * 200 may fall just below its whole number and
        // would lose a pixel when cut off.
        rect = {u32(std::lround(turned.x * width)), u32(std::lround(turned.y * height)),
                u32(std::lround(turned.w * width)), u32(std::lround(turned.h * height))};
        // Takes the size after the turn. For rotation 1 the box is at (140, 10) with 40 x 30 in a
        // picture of 200 x 100 and has to come back to (10, 20) with 30 x 40.
        ASSERT_EQ(Disp_drvCalPosBeforeRotate(width, height, rotation, &rect), 0);
        EXPECT_TRUE(isAt(rect, first)) << rotation;
    }
    NORM_RECT right = {0.1, 0.1, 0.3, 0.2};
    ASSERT_EQ(Disp_drvCalPosAfterRotate(1, &right), 0);
    // 1 - 0.1 - 0.2: the old top and height now count from the right edge.
    EXPECT_FLOAT_EQ(right.x, 0.7) << "clockwise";
    EXPECT_EQ(Disp_drvCalPosAfterRotate(4, &right), -1);
}

TEST_F(Output, SleepsAloneAndWakesWithWhatRuns)
{
    ASSERT_EQ(create(0, DISP_OUT_LCD), 0);
    ASSERT_EQ(create(1, DISP_OUT_HDMI), 0);
    // Only display 1 runs; display 0 is created but stays stopped, which matters at the end.
    ASSERT_EQ(Disp_halEnableChn(1), 0);
    EXPECT_EQ(Disp_halStandbyStop(1), 0) << "is awake";
    EXPECT_EQ(Disp_halStandbyStart(1), 0);
    // The second request succeeds without reaching the driver, as the call count shows.
    EXPECT_EQ(Disp_halStandbyStart(1), 0);
    EXPECT_EQ(board::callCount("vendor_videoout_set 3"), 1U);
    EXPECT_TRUE(board::displayState(1).isAsleep);
    EXPECT_FALSE(board::displayState(0).isAsleep);

    // Waking fails halfway. The display has to count as asleep still, or the repeated call would
    // return early, as it does for one that is awake.
    board::failNext("hd_videoout_set 12");
    EXPECT_EQ(Disp_halStandbyStop(1), -1);
    EXPECT_EQ(Disp_halStandbyStop(1), 0) << "can be repeated";
    EXPECT_FALSE(board::displayState(1).isAsleep);
    EXPECT_TRUE(board::displayState(1).isRunning);

    // Waking restarts only what ran before the standby.
    EXPECT_EQ(Disp_halStandbyStart(0), 0);
    EXPECT_EQ(Disp_halStandbyStop(0), 0);
    EXPECT_FALSE(board::displayState(0).isRunning) << "no channel runs";
}

TEST_F(Output, SendsTheBridgeToSleepWhereThereIsOne)
{
    constexpr const char *node = "/dev/lcd_control";
    constexpr u32 request = 0x40044C00;
    ASSERT_EQ(create(0, DISP_OUT_LCD), 0);
    // With these two values in the hardware record the board has a bridge, and standby goes to the
    // device node.
    board::hardware().pcbNumber = 61487;
    board::hardware().attributes[2] = 26;
    // A request that fails must not be remembered as done: the second start has to write to the
    // node again.
    board::failNext(board::nodeRequest(node, request));
    EXPECT_EQ(Disp_halStandbyStart(0), -1);
    EXPECT_EQ(Disp_halStandbyStart(0), 0);
    // 0 puts the bridge to sleep and 1 wakes it. The display output itself stays awake meanwhile.
    EXPECT_EQ(board::lastWritten(node, request), 0U);
    EXPECT_FALSE(board::displayState(0).isAsleep);
    EXPECT_EQ(Disp_halStandbyStop(0), 0);
    EXPECT_EQ(board::lastWritten(node, request), 1U);
}

TEST_F(Output, CutsScalesAndMarksPictures)
{
    // Three colours tell the results apart: green is the part to cut out, red its surroundings,
    // and blue means that nothing was written.
    TestFrame source(width, height, red), copy(100, 50, blue);
    source.paint(60, 40, 72, 36, green);
    // Compared again after cutting, scaling and marking, so a mapping or block that one of them
    // keeps is found.
    const board::MemoryUse before = board::memoryUse();
    const SAL_CROP window = {60, 40, 72, 36};
    // Prepares the target for the cut. A width of 72 gets lines of 80 bytes, the next multiple of
    // 16.
    ASSERT_EQ(Disp_halSetCropFrameInfo(&window, &copy.buf), 0);
    EXPECT_EQ(copy.buf.pVideoFrame->lineOffset[0], 80U);
    ASSERT_EQ(Disp_halFaceCrop(&window, &source.buf, &copy.buf), 0);
    // The corners of the cut part, two pixels apart from its far edges because chroma is shared by
    // pairs. A cut that is shifted would bring in red.
    for (auto [x, y] : {std::pair(0, 0), {70, 0}, {0, 34}, {70, 34}})
        EXPECT_EQ(copy.at(x, y), green) << x << ", " << y;
    // The whole source goes into 72 x 36 now. Pixel (20, 16) comes from about (89, 71), which lies
    // in the green part from (60, 40) to (131, 75).
    ASSERT_EQ(Disp_halFrameScale(&source.buf, &copy.buf), 0);
    EXPECT_EQ(copy.at(0, 0), red);
    EXPECT_EQ(copy.at(20, 16), green);

    // The flag is written into the picture itself, as luma 255 or 0 near the end of the first
    // line; the third line stays as it was.
    for (u32 flag : {1, 0}) {
        ASSERT_EQ(Disp_halHdmiDaulOutputProtocol(&source.buf, flag), 0);
        EXPECT_EQ(source.at(width - 2, 0), (Colour{u8(flag ? 255 : 0), 128, 128}));
        EXPECT_EQ(source.at(0, 2), red);
    }
    EXPECT_EQ(board::memoryUse(), before);
    EXPECT_EQ(Disp_halFaceCrop(nullptr, &source.buf, &copy.buf), -1);
    EXPECT_EQ(Disp_halHdmiDaulOutputProtocol(nullptr, 1), -1);
}

namespace {

/** Display 0 with a full-screen channel 0 and channel 1 in a small window. */
class Merge : public Output {
protected:
    Merge()
    {
        EXPECT_EQ(create(0, DISP_OUT_LCD), 0);
        EXPECT_EQ(Disp_halEnableChn(0), 0);
        // The setup of the display module does not run here, so its shared state is filled by
        // hand: one display, two channels and the frames that are needed for merging.
        g_stDispCommon.devCnt = 1;
        layer.chnNum = 2;
        layer.mergeFrame = merged.buf;
        layer.vdecPpFrame = shown.buf;
        for (u32 i : {0, 1}) {
            layer.chn[i].uiChan = i;
            layer.chn[i].enable = 1;
        }
        layer.chn[0].stVoRegion = {0, 0, width, height};
        // The smaller layer number lies in front, so the window with 4 covers the full-screen
        // channel with 5.
        layer.chn[0].layer = 5;
        layer.chn[1].stVoRegion = {99, 41, 67, 33}; // becomes 98, 40, 64, 32
        layer.chn[1].layer = 4;
    }

    // The frame ends with this call, so a picture that is needed later must not depend on it.
    // Channel 1 sends 80 x 60, which does not match its window and has to be scaled.
    i32 send(u32 chan, Colour colour, bool isStill = false)
    {
        TestFrame frame(chan ? 80 : width, chan ? 60 : height, colour);
        return Disp_halSendFrame(0, chan, &frame.buf, isStill);
    }

    static u32 shownCount() { return board::displayState(0).shownCount; }

    static Colour at(u32 x, u32 y)
    {
        const board::PanelPicture picture = board::shownPicture(0);
        const u8 *pixels = picture.pixels.data();
        // The chroma plane follows the luma, with one pair for 2 x 2 pixels. For (98, 40) luma is
        // at 12898 and the pair at 51200 + 20 * 320 + 98 = 57698.
        const u8 *pair = pixels + width * height + y / 2 * width + x / 2 * 2;
        return {pixels[y * width + x], pair[0], pair[1]};
    }

    /** What the last picture shows of channel 0 and channel 1. */
    static void expectShown(Colour around, Colour inside)
    {
        // The window covers columns 98 to 161 and rows 40 to 71. These places lie just outside
        // each of its edges, and those of the second loop in its four corners.
        for (auto [x, y] : {std::pair(96, 40), {98, 38}, {162, 40}, {98, 72}})
            EXPECT_EQ(at(x, y), around) << x << ", " << y;
        for (auto [x, y] : {std::pair(98, 40), {160, 40}, {98, 70}, {160, 70}})
            EXPECT_EQ(at(x, y), inside) << x << ", " << y;
    }

    TestFrame merged{width, height, black}, shown{width, height, black};
    DISP_LAYER &layer = g_stDispCommon.dev[0].szLayer;
};

} // namespace

TEST_F(Merge, ShowsBothChannelsInEveryPicture)
{
    // Two pictures of channel 0 arrive before the window has one. The newer one, red, is used and
    // the blue one dropped.
    ASSERT_EQ(send(0, blue), 0);
    ASSERT_EQ(send(0, red), 0);
    EXPECT_EQ(shownCount(), 0U) << "the window has to come, too";
    ASSERT_EQ(send(1, green), 0);
    EXPECT_EQ(shownCount(), 1U);
    expectShown(red, green);
    // Without a new picture of channel 0 the window's next one succeeds but does not appear.
    EXPECT_EQ(send(1, blue), 0) << "came too early";
    EXPECT_EQ(shownCount(), 1U);

    board::clearCalls();
    ASSERT_EQ(send(0, green), 0);
    ASSERT_EQ(send(1, blue), 0);
    expectShown(green, blue);
    // One output picture with both channels costs two scalings and one copy.
    EXPECT_EQ(board::callCount("hd_gfx_scale"), 2U);
    EXPECT_EQ(board::callCount("vendor_gfx_copy_no_flush"), 1U);

    // On equal layers the window is still in front of channel 0.
    layer.chn[1].layer = layer.chn[0].layer;
    ASSERT_EQ(send(0, red), 0);
    ASSERT_EQ(send(1, green), 0);
    expectShown(red, green);
    // Now 6 against 5, so the window is behind and the full-screen picture hides it completely.
    layer.chn[1].layer++;
    ASSERT_EQ(send(1, blue), 0);
    ASSERT_EQ(send(0, red), 0);
    expectShown(red, red);
}

// One is so slow that the other goes on without it, and back.
TEST_F(Merge, ShowsBothChannelsAtAnyPace)
{
    ASSERT_EQ(send(0, red), 0);
    ASSERT_EQ(send(1, green), 0);
    // Pauses in milliseconds for the two channels: each is the slow one once, then both run at
    // nearly the same pace.
    for (auto [pace0, pace1] : {std::pair(1, 40), {40, 1}, {3, 4}}) {
        std::atomic<u32> running = 2;
        auto run = [&](u32 chan, u32 pauseMs, Colour colour) {
            // Counts the pauses and not the time that sending takes, so both threads run for at
            // least 100 ms.
            for (u32 passed = 0; passed < 100; passed += pauseMs) {
                EXPECT_EQ(send(chan, colour), 0);
                SAL_msleep(pauseMs);
            }
            running--;
        };
        const u32 before = shownCount();
        std::thread first(run, 0, pace0, red), second(run, 1, pace1, green);
        // Reads while both threads send. Any picture on display has to hold both colours, and the
        // pair sent before the loop makes sure that there is one from the start.
        while (running)
            expectShown(red, green);
        first.join();
        second.join();
        EXPECT_GT(shownCount(), before);
    }
}

TEST_F(Merge, KeepsThePictureOfAChannelThatStalls)
{
    constexpr u32 patience = 20;
    ASSERT_EQ(send(0, red), 0);
    ASSERT_EQ(send(1, green), 0);
    for (u32 late : {1, 0}) {
        const u32 before = shownCount();
        // For twenty pictures the channel that goes on is held back. From the next one on each is
        // shown together with the last picture of the channel that stalls.
        for (u32 i = 0; i < patience; i++)
            ASSERT_EQ(send(1 - late, blue), 0);
        EXPECT_EQ(shownCount(), before);
        for (u32 i = 0; i < 3; i++)
            ASSERT_EQ(send(1 - late, blue), 0);
        EXPECT_EQ(shownCount(), before + 3);
        late ? expectShown(blue, green) : expectShown(red, blue);
        ASSERT_EQ(send(late, red), 0);
        // The window's picture completes the output at once, so the count rises by 1. One of
        // channel 0 waits for the window again, and the count stays.
        EXPECT_EQ(shownCount(), before + 3 + late) << "back again";
        ASSERT_EQ(send(0, red), 0);
        ASSERT_EQ(send(1, green), 0);
        expectShown(red, green);
    }
}

TEST_F(Merge, ShowsAChannelThatIsAlone)
{
    // With one enabled channel there is nobody to wait for, so a single picture is enough.
    layer.chn[1].enable = 0;
    board::clearCalls();
    ASSERT_EQ(send(0, red), 0);
    expectShown(red, red);
    EXPECT_EQ(board::callCount("hd_gfx_scale"), 0U) << "a whole picture is shown as it is";

    layer.chn[1].enable = 1;
    layer.chn[0].enable = 0;
    // The window alone is scaled onto a black ground, and channel 0 must not show through although
    // it sent red before.
    ASSERT_EQ(send(1, green), 0);
    expectShown(black, green);
    EXPECT_EQ(board::callCount("hd_gfx_scale"), 1U);
    EXPECT_EQ(board::callCount("vendor_gfx_copy_no_flush"), 0U);

    layer.chn[0].enable = 1;
    // Both are enabled again, so this picture waits for the window. The two shown so far are the
    // ones of the single channels.
    ASSERT_EQ(send(0, red), 0);
    EXPECT_EQ(shownCount(), 2U) << "does not push past the window";
}

TEST_F(Merge, LeavesStillPicturesInPlace)
{
    // Each channel holds a still picture once, while the other goes on and both its pictures
    // appear at once.
    for (u32 still : {0, 1}) {
        const u32 live = 1 - still;
        ASSERT_EQ(send(still, blue, true), 0);
        const u32 before = shownCount();
        for (Colour colour : {red, green}) {
            ASSERT_EQ(send(live, colour), 0);
            live ? expectShown(blue, colour) : expectShown(colour, blue);
        }
        EXPECT_EQ(shownCount(), before + 2) << "nobody waits for another one";
    }
}

TEST_F(Merge, DoesNotWaitWithTheStillPictureOfAChannelThatStands)
{
    layer.chn[1].enable = 0;
    ASSERT_EQ(send(0, red), 0);
    ASSERT_EQ(send(1, green, true), 0) << "channel 0 does not know of it";
    // Black around the window, although channel 0 has just sent red: the picture consists of the
    // still one alone.
    expectShown(black, green);
}

TEST_F(Merge, GoesOnAfterAFailure)
{
    // count is how many calls in a row fail. A full output is tried again once, so one refusal is
    // hidden from the caller and two are reported.
    struct {
        const char *function;
        i32 result;
        u32 count;
        i32 answer;
    } const cases[] = {
        {"hd_gfx_scale", -1, 1, -1},
        {"vendor_gfx_copy_no_flush", -1, 1, -1},
        {"hd_videoout_push_in_buf", -1, 1, -1},
        {"hd_videoout_push_in_buf", SOC_OUTPUT_FULL, 1, 0},
        {"hd_videoout_push_in_buf", SOC_OUTPUT_FULL, 2, -1},
    };
    for (const auto &test : cases) {
        ASSERT_EQ(send(0, red), 0);
        // Set after channel 0 has sent, because the merging and the output happen when the
        // window's picture arrives.
        board::failNext(test.function, test.count, test.result);
        EXPECT_EQ(send(1, green), test.answer) << test.function;
        // The next pair must appear complete, so a failure may not leave a channel marked as
        // waiting or a buffer in use.
        ASSERT_EQ(send(0, green), 0);
        ASSERT_EQ(send(1, blue), 0);
        expectShown(green, blue);
    }
    EXPECT_EQ(Disp_halSendFrame(0, 0, nullptr), -1);
    // The layer has two channels, so 2 is the first number out of range.
    EXPECT_EQ(send(2, red), -1);
}
