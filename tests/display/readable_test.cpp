// Which way round displays show pictures: cameras like a mirror, what somebody reads never.
#include <gtest/gtest.h>

#include <vector>

#include "board/capture/control.h"
#include "board/display/control.h"
#include "capture/capt_geometry.h"
#include "display/disp_dev.h"
#include "display/own_frame.h"
#include "display/sources/disp_dec_drv.h"
#include "dsp/display.h"
#include "picture/bmp.h"
#include "playback/vdec_tsk.h"
#include "tests/support/test_frame.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

// Three corners of a picture, which tell how it lies.
constexpr u8 ground = 40, topLeft = 90, topRight = 140, bottomLeft = 200;

/** Packed NV12. */
std::vector<u8> makePicture(u32 width, u32 height)
{
    // NV12 holds width * height bytes of luma, then half as many of chroma, which stay at 128 and
    // so leave the picture grey.
    std::vector<u8> picture(width * height * 3 / 2, 128);
    for (u32 i = 0; i < width * height; i++) {
        // In 96 x 160 the left quarter is columns 0 to 23, the right one 72 to 95, the top quarter
        // rows 0 to 39 and the bottom one 120 to 159.
        const bool isLeft = i % width < width / 4, isRight = i % width >= width * 3 / 4;
        const bool isTop = i / width < height / 4, isBottom = i / width >= height * 3 / 4;
        // The bottom right corner stays ground. With a fourth mark the corners would still do, but
        // three already settle both directions.
        picture[i] = isTop && isLeft      ? topLeft
                     : isTop && isRight   ? topRight
                     : isBottom && isLeft ? bottomLeft
                                          : ground;
    }
    return picture;
}

struct Point {
    i32 x;
    i32 y;
};

/** The middle of what has this luma; nothing is at -1, -1. */
Point find(const board::PanelPicture &panel, u8 luma)
{
    i64 x = 0, y = 0, count = 0;
    for (u32 i = 0; i < panel.width * panel.height; i++) {
        // Scaling may shift lumas a little. The four lumas lie at least 50 apart, so a tolerance
        // of 4 cannot take one for another.
        if (std::abs(panel.pixels[i] - luma) > 4)
            continue;
        x += i % panel.width;
        y += i / panel.width;
        count++;
    }
    // Without a match there is nothing to divide by, and look() takes the negative x as a missing
    // corner.
    return count ? Point{i32(x / count), i32(y / count)} : Point{-1, -1};
}

// Turned is half a turn, with both directions reversed; Mirrored is a reversal of exactly one of
// them.
enum class Sight { Nothing, Upright, Turned, Mirrored };

// Judges one snapshot of panel 0, so that the three corners belong to the same picture even while
// live ones arrive.
Sight look()
{
    const board::PanelPicture panel = board::panel(0);
    const Point corner = find(panel, topLeft), right = find(panel, topRight),
                below = find(panel, bottomLeft);
    if (corner.x < 0 || right.x < 0 || below.x < 0)
        return Sight::Nothing;
    // Compares centres of marks: with the top left one at x = 12 and the top right one at x = 84
    // the picture runs rightward.
    const bool isRightward = right.x > corner.x, isDownward = below.y > corner.y;
    // One reversed direction makes a mirror image. Two of them cancel out to half a turn, which
    // leaves text legible from the other side.
    if (isRightward != isDownward)
        return Sight::Mirrored;
    return isRightward ? Sight::Upright : Sight::Turned;
}

struct Output {
    u32 eVoDev;
    u32 mirror;
};

/** For the name of the test. */
void PrintTo(const Output &output, std::ostream *out)
{
    *out << (output.eVoDev == DISP_OUT_HDMI ? "HDMI" : "LCD") << " mirror " << output.mirror;
}

// Starts a host with the output under test, opens channel 0 over the whole panel and sets the
// mirror before a test shows its first picture.
class Readable : public testing::TestWithParam<Output> {
protected:
    Readable() : host(108)
    {
        host.para.dispDevPrm[0].eVoDev = GetParam().eVoDev;
        EXPECT_EQ(host.start(), 0);
        const DISP_DEV_PRM &panel = host.para.dispDevPrm[0];
        // One entry: channel 0 from the corner 0, 0 in the panel's full size, on layer 1.
        const DISP_START_PRM whole = {1, {{0, 0, 0, panel.width, panel.height, {}, 1, {}}}};
        EXPECT_EQ(host.send(HOST_CMD_DISP_START, 0, whole), 0);
        EXPECT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{0, GetParam().mirror}), 0);
    }

    /** Along the side on which it has no mirror, the panel shows the picture from the other end. */
    static Sight readable() { return GetParam().mirror < 2 ? Sight::Upright : Sight::Turned; }

    TestHost host;
};

} // namespace

TEST_P(Readable, ArePlacards)
{
    const std::vector<u8> picture = makePicture(96, 160);
    const DISP_NOSIGNAL_PRM placard = {1, 0, 0, 96, 160, picture.data(), u32(picture.size())};
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, placard), 0);
    // The mirror was set before the placard came. The loop below covers the other order, in which
    // the standing placard has to follow without being sent again.
    EXPECT_EQ(look(), readable());
    for (u32 mirror : {0, 1, 2, 3}) {
        ASSERT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{0, mirror}), 0);
        EXPECT_EQ(look(), mirror < 2 ? Sight::Upright : Sight::Turned) << "turned over with it";
    }
}

TEST_P(Readable, AreFilmsAndStreams)
{
    const std::vector<u8> picture = makePicture(96, 160);
    TestFrame frame(96, 160, {ground, 128, 128});
    dsp::fillFrame(frame.buf, picture.data(), 96, 160);
    // Static, since a lambda that becomes a plain function pointer cannot capture. It is assigned
    // apart from its declaration because an initializer would run once, while this test runs for
    // eight outputs with a new frame for each.
    static SOC_VIDEO_FRAME *decoded;
    decoded = frame.buf.pVideoFrame;
    // The last member, 0, goes with demux[0], whose mode is set below.
    VDEC_DRV_OBJ obj = {1, VDEC_KIND_PLAT_H264, 0};
    VDEC_CHAN_HANDLE decoder = {.createFlags = DUP_OPS_FLAG_QUE,
                                .GetBlit =
                                    [](VDEC_CHAN_HANDLE *, SAL_FRAME_BUF *taken) {
                                        taken->pVideoFrame = decoded;
                                        return 0;
                                    },
                                .PutBlit = [](VDEC_CHAN_HANDLE *, SAL_FRAME_BUF *) { return 0; },
                                .CopyBlit = nullptr,
                                .SetBlitPrm = nullptr,
                                .obj = &obj};
    DISP_CHN &chn = *Disp_drvGetDevChn(0, 0);
    chn.stInModule.modId = SYSTEM_MOD_ID_VDEC;
    chn.stInModule.pVdecHandle = &decoder;
    for (u32 mode : {VDEC_DEC_MODE_FILE, VDEC_DEC_MODE_REAL_TIME}) {
        // Held for one round, so the commands further down are sent without the lock.
        std::lock_guard turn(chn.chnMutexHdl);
        g_stVdecObjCommon.demux[0].uiDecMode = mode;
        ASSERT_EQ(Disp_drvModeProcessVdec(&chn), 0);
        EXPECT_EQ(look(), readable()) << mode;
    }
    // Nothing processes the decoder by hand any more, so the picture that stands has to be turned
    // over with the command.
    for (u32 mirror : {0, 1, 2, 3}) {
        ASSERT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{0, mirror}), 0);
        EXPECT_EQ(look(), mirror < 2 ? Sight::Upright : Sight::Turned) << "pauses";
    }
    // The handle points to locals of this test and must not stay in the channel after them.
    chn.stInModule = {};
}

TEST_P(Readable, IsTheThermalPictureBesideTheMirroredVisitor)
{
    ASSERT_EQ(host.startCameras(), 0);
    // Only the corners of the scene may have the lumas that find() looks for, hence no square and
    // no time.
    board::setSquareMoving(false);
    board::setTimeShown(false);
    VIDEO_MATRIX_INFO source;
    ASSERT_TRUE(dsp::readSource(source));
    board::setScenePicture(makePicture(source.width, source.height), source.width, source.height);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_VI_DISP, 0, DISP_SRC_PRM{1, {0}, {0}, {0}}), 0);
    const auto isSeen = [](Sight sight) { return waitUntil([&] { return look() == sight; }); };
    // Indexed by the mirror value. Live pictures follow it fully: with 1 they are mirrored where a
    // placard stays upright, with 2 mirrored where a placard is turned.
    constexpr Sight byMirror[] = {Sight::Upright, Sight::Mirrored, Sight::Mirrored, Sight::Turned};
    EXPECT_TRUE(isSeen(byMirror[GetParam().mirror])) << "live";

    std::vector<u8> file = makePicture(96, 160);
    u32 length = 0;
    // The conversion works in place, so the buffer first grows from 23040 bytes of NV12 to 54 of
    // BMP header and 3 for each pixel, 46134 in all.
    file.resize(54 + 96 * 160 * 3);
    ASSERT_EQ(SAL_nv12Tobmp(file.data(), 96, 160, file.size(), &length), 0);
    const DISP_THERMO_PRM thermal = {.enable = 1,
                                     .showType = DISP_THERMO_SHOW_THERMAL,
                                     .uiAddr = file.data(),
                                     .uiSize = length,
                                     .wlX = 0,
                                     .wlY = 0,
                                     .wlW = 0,
                                     .wlH = 0,
                                     .thermoX = 40,
                                     .thermoY = 100,
                                     .thermoW = 480,
                                     .thermoH = 640,
                                     .mark = {}};
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, thermal), 0);
    // No luma of the live scene is within 4 of 128, so finding it tells that the thermal view has
    // replaced the live one.
    EXPECT_TRUE(waitUntil([] { return find(board::panel(0), 128).x > 0; })) << "the ground";
    EXPECT_EQ(look(), readable());
    // The middle of the ground is not quite that of the picture: three of its 16 fields are
    // missing, which shifts it by about 14 pixels across and 18 down, or the other way when
    // turned. The tolerance of 40 covers this.
    const Point corner = find(board::panel(0), ground);
    EXPECT_NEAR(corner.x, 40 + 240, 40);
    EXPECT_NEAR(corner.y, 100 + 320, 40);
}

// Both kinds of output with each of the four mirror values.
INSTANTIATE_TEST_SUITE_P(Outputs, Readable,
                         testing::Values(Output{DISP_OUT_LCD, 0}, Output{DISP_OUT_LCD, 1},
                                         Output{DISP_OUT_LCD, 2}, Output{DISP_OUT_LCD, 3},
                                         Output{DISP_OUT_HDMI, 0}, Output{DISP_OUT_HDMI, 1},
                                         Output{DISP_OUT_HDMI, 2}, Output{DISP_OUT_HDMI, 3}));
