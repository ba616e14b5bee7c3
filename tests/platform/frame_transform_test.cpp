// Frame operations through the graphics engine: what arrives where.
#include "board/device/control.h"
#include "platform/frame_transform.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/graphics.h"
#include "platform/status.h"
#include "soc/graphics.h"
#include "tests/support/test_frame.h"

namespace {

constexpr Colour ground = {40, 100, 140};
constexpr Colour untouched = {7, 8, 9};
constexpr Colour red = {82, 90, 240};
constexpr Colour blue = {41, 240, 110};

/** A picture whose stride differs from its width, with two marks. */
class FrameTransform : public testing::Test {
protected:
    FrameTransform() : source(1922, 1080, ground)
    {
        source.paint(100, 50, 20, 10, red);
        source.paint(1900, 1060, 22, 20, blue);
    }

    TestFrame source;
};

} // namespace

TEST_F(FrameTransform, CopyKeepsEveryPixelAndRunsTheCheapCall)
{
    TestFrame copy(1922, 1080, untouched);
    ASSERT_EQ(HAL_bufQuickCopy(&source.buf, &copy.buf), 0);
    EXPECT_EQ(copy.at(99, 50), ground);
    EXPECT_EQ(copy.at(100, 50), red);
    EXPECT_EQ(copy.at(1921, 1079), blue);

    TestFrame second(1922, 1080, untouched);
    source.buf.noFlush = 1;
    ASSERT_EQ(HAL_bufQuickCopyNT(&source.buf, &second.buf), 0);
    EXPECT_EQ(second.at(1921, 1079), blue);
    EXPECT_EQ(board::callCount("hd_gfx_copy"), 1U);
    EXPECT_EQ(board::callCount("vendor_gfx_copy_no_flush"), 1U);
    EXPECT_EQ(board::callCount("hd_gfx_scale"), 0U);
}

TEST_F(FrameTransform, CopiesACropWithItsOwnColours)
{
    struct {
        SAL_CROP crop;
        u32 x, y; // of the mark in the copy
    } cases[] = {
        {{100, 50, 640, 360}, 0, 0},
        {{96, 45, 640, 360}, 4, 5}, // an odd row: its chroma row serves the row above, too
        {{91, 40, 640, 360}, 9, 10},
    };
    for (const auto &[crop, x, y] : cases) {
        TestFrame copy(640, 360, untouched);
        source.buf.crop = crop;
        ASSERT_EQ(HAL_bufQuickCopy(&source.buf, &copy.buf), 0);
        EXPECT_EQ(copy.at(x, y).y, red.y);
        EXPECT_EQ(copy.at(x + 10, y + 4), red);
        EXPECT_EQ(copy.at(x + 19, y + 9).y, red.y);
        EXPECT_EQ(copy.at(x + 20, y + 9).y, ground.y);
        EXPECT_EQ(copy.at(x + 24, y + 9), ground);
    }
    EXPECT_EQ(board::callCount("hd_gfx_copy"), 3U);
}

TEST_F(FrameTransform, CropsArgbByItsPixelSize)
{
    // The same memory seen as pixels of four bytes.
    TestFrame from(1280, 1080, ground);
    TestFrame to(1280, 1080, untouched);
    for (TestFrame *frame : {&from, &to}) {
        frame->buf.dataFormat = SAL_FORMAT_ARGB;
        frame->buf.width = 320;
    }
    from.buf.height = 200;
    to.buf.width = 100;
    to.buf.height = 50;
    auto *pixels = reinterpret_cast<u32 *>(from.buf.virAddr[0]);
    pixels[30 * 320 + 20] = 0xFF112233;
    from.buf.crop = {20, 30, 100, 50};
    ASSERT_EQ(HAL_bufQuickCopy(&from.buf, &to.buf), 0);
    EXPECT_EQ(*reinterpret_cast<u32 *>(to.buf.virAddr[0]), 0xFF112233);
}

TEST_F(FrameTransform, ScalesTheWholePictureOrOneWindowIntoAnother)
{
    TestFrame half(960, 540, untouched);
    source.buf.crop = {0, 0, 1920, 1080};
    for (auto scale : {HAL_bufQuickCopy, HAL_bufQuickScale, HAL_bufQuickCopyNT}) {
        half.paint(0, 0, 960, 540, untouched);
        ASSERT_EQ(scale(&source.buf, &half.buf), 0);
        EXPECT_EQ(half.at(55, 27), red);
        EXPECT_EQ(half.at(40, 27), ground);
        EXPECT_EQ(half.at(959, 539), blue);
    }

    half.paint(0, 0, 960, 540, untouched);
    source.buf.crop = {100, 50, 20, 10};
    half.buf.crop = {200, 100, 40, 20};
    ASSERT_EQ(HAL_bufQuickCropScale(&source.buf, &half.buf), 0);
    for (auto [x, y, colour] : std::vector<std::tuple<u32, u32, Colour>>{{200, 100, red},
                                                                         {239, 119, red},
                                                                         {198, 100, untouched},
                                                                         {240, 119, untouched},
                                                                         {200, 98, untouched},
                                                                         {200, 120, untouched}})
        EXPECT_EQ(half.at(x, y), colour) << x << ", " << y;
}

TEST_F(FrameTransform, TurnsClockwiseAndMirrors)
{
    struct {
        i32 (*operation)(const SAL_FRAME_BUF *, const SAL_FRAME_BUF *);
        u32 rotate;
        u32 width, height;
        u32 x, y; // of the mark's pixel (100, 50)
    } cases[] = {
        {HAL_bufQuickRotate, 1, 1080, 1922, 1080 - 1 - 50, 100},
        {HAL_bufQuickRotate, 2, 1922, 1080, 1922 - 1 - 100, 1080 - 1 - 50},
        {HAL_bufQuickRotate, 3, 1080, 1922, 50, 1922 - 1 - 100},
        {HAL_bufQuickMirror, 1, 1922, 1080, 1922 - 1 - 100, 50},
        {HAL_bufQuickMirror, 2, 1922, 1080, 100, 1080 - 1 - 50},
        {HAL_bufQuickMirror, 3, 1922, 1080, 1922 - 1 - 100, 1080 - 1 - 50},
    };
    for (const auto &[operation, rotate, width, height, x, y] : cases) {
        // The largest height for frames is below the turned width.
        TestFrame turned(1936, 1936, untouched);
        HAL_salBuffUpdateStruct(&turned.buf, width, height, 4);
        turned.buf.rotate = rotate;
        ASSERT_EQ(operation(&source.buf, &turned.buf), 0);
        EXPECT_EQ(turned.at(x, y), red) << rotate;
        EXPECT_EQ(turned.at(width / 2, height / 2), ground) << rotate;
        turned.buf.rotate = 0;
        EXPECT_EQ(operation(&source.buf, &turned.buf), -1) << "no direction";
    }
}

TEST_F(FrameTransform, UnknownFormatsBecomeNv12OnlyWithAWarning)
{
    TestFrame copy(1922, 1080, untouched);
    source.buf.dataFormat = SAL_FORMAT_GREY;
    testing::internal::CaptureStdout();
    EXPECT_EQ(HAL_bufQuickCopy(&source.buf, &copy.buf), 0);
    std::string console = testing::internal::GetCapturedStdout();
    EXPECT_NE(console.find("[DSP] WARN|hal_bufTransform|"), std::string::npos);
    EXPECT_NE(console.find("dataFormat error 10,use default NV12!!!"), std::string::npos);
    EXPECT_EQ(copy.at(100, 50), red);

    copy.paint(0, 0, 1922, 1080, untouched);
    source.buf.crop = {0, 0, 1922, 1080};
    copy.buf.crop = source.buf.crop;
    EXPECT_EQ(HAL_bufQuickCropScale(&source.buf, &copy.buf), 0);
    EXPECT_EQ(copy.at(100, 50), (Colour{red.y, untouched.u, untouched.v})) << "grey has no chroma";
}

TEST_F(FrameTransform, ScalesThreePlanes)
{
    TestFrame to(1922, 1080, untouched);
    SAL_FRAME_BUF from = source.buf;
    SAL_FRAME_BUF into = to.buf;
    for (SAL_FRAME_BUF *frame : {&from, &into}) {
        frame->width = 640;
        frame->height = 480;
        frame->stride[0] = 640;
        for (u32 plane : {1, 2}) {
            frame->stride[plane] = 320;
            frame->phyAddr[plane] = frame->phyAddr[0] + 640 * 480 + (plane - 1) * 320 * 240;
        }
    }
    into.width = 320;
    into.height = 240;
    memset(from.virAddr[0], 10, 640 * 480);
    memset(from.virAddr[0] + 640 * 480, 20, 320 * 240);
    memset(from.virAddr[0] + 640 * 480 + 320 * 240, 30, 320 * 240);
    ASSERT_EQ(HAL_bufQuickScaleI420(&from, &into), 0);
    EXPECT_EQ(into.virAddr[0][639], untouched.y) << "right of the smaller picture";
    EXPECT_EQ(into.virAddr[0][239 * 640 + 319], 10);
    EXPECT_EQ(into.virAddr[0][640 * 480 + 119 * 320 + 159], 20);
    EXPECT_EQ(into.virAddr[0][640 * 480 + 320 * 240 + 119 * 320 + 159], 30);
}

TEST_F(FrameTransform, EngineFailuresReachTheCaller)
{
    TestFrame copy(1922, 1080, untouched);
    board::failNext("hd_gfx_copy");
    EXPECT_EQ(HAL_bufQuickCopy(&source.buf, &copy.buf), -1);
    source.buf.pVideoFrame->pixelFormat = SOC_FORMAT_GREY;
    EXPECT_EQ(HAL_bufQuickCopyNT(&source.buf, &copy.buf), -1);
    EXPECT_EQ(copy.at(100, 50), untouched);

    SAL_FRAME_BUF mapped = {};
    board::failNext("hd_common_mem_mmap");
    EXPECT_EQ(HAL_bufFrameMap(&source.buf, &mapped), -1);
}

TEST_F(FrameTransform, GfxControlChecksWhatTheEngineNeeds)
{
    TestFrame copy(1922, 1080, untouched);
    GFX_FRAME_PRM src = {};
    src.width = 1922;
    src.height = 1080;
    src.format = SOC_FORMAT_NV12;
    src.crop = {0, 0, 1922, 1080};
    GFX_FRAME_PRM dst = src;

    EXPECT_EQ(GfxControl(GFX_OP_NONE, nullptr, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(GfxControl(GFX_OP_SCALE, &source.buf, &src, &copy.buf, nullptr), -1);
    for (u32 op : {5, 7})
        EXPECT_EQ(GfxControl(op, &source.buf, &src, &copy.buf, &dst), -1) << op;
    EXPECT_EQ(GfxControl(GFX_OP_TRANSFORM, &source.buf, &src, &copy.buf, &dst), -1)
        << "equal formats";

    g_stDspStatus.gfxTimeScale = 77;
    dst.format = SOC_FORMAT_GREY;
    EXPECT_EQ(GfxControl(GFX_OP_SCALE, &source.buf, &src, &copy.buf, &dst), -1);
    src.format = SOC_FORMAT_GREY;
    SAL_FRAME_BUF onePlane = source.buf;
    onePlane.phyAddr[1] = 0;
    EXPECT_EQ(GfxControl(GFX_OP_SCALE, &onePlane, &src, &copy.buf, &dst), -1);
    EXPECT_EQ(g_stDspStatus.gfxTimeScale, 77U);
    EXPECT_EQ(board::callCount("hd_gfx_scale"), 0U);
    EXPECT_EQ(GfxControl(GFX_OP_SCALE, &source.buf, &src, &copy.buf, &dst), 0);
    EXPECT_NE(g_stDspStatus.gfxTimeScale, 77U);

    dst.direction = SOC_MIRROR_X;
    board::failNext("hd_gfx_rotate", 2, -7);
    EXPECT_EQ(GfxControl(GFX_OP_MIRROR, &source.buf, &src, &copy.buf, &dst), -7);
    EXPECT_EQ(GfxControl(GFX_OP_ROTATE, &source.buf, &src, &copy.buf, &dst), -1);
}
