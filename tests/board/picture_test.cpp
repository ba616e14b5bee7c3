// How the board's units see, scale, turn and mirror pictures, and the graphics engine on top.
#include "board/memory/picture.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "board/memory/blocks.h"
#include "soc/graphics.h"

using board::Picture;
using board::PictureMap;
using board::Region;

namespace {

/** An NV12 picture in media memory whose pixels are all different for small sizes. */
struct TestPicture {
    u32 width;
    u32 height;
    u32 phyAddr;
    // Looks straight into the block at phyAddr, so what the engine draws there shows up here
    // without a copy.
    Picture view;

    // The initialisers call bytes() and read phyAddr, which works because width, height, phyAddr
    // and view are declared in this order. Moving a member would make them read values that are
    // not set yet.
    TestPicture(u32 width, u32 height, u8 first)
        : width(width), height(height), phyAddr(board::blockPhyAddr(board::makeBlock(bytes()))),
          view(board::pictureOver(board::memoryAt(phyAddr, bytes()), width, height))
    {
        // Runs on from luma into chroma, which follows without a gap. Values wrap after 255, so a
        // 40 x 30 picture with its 1800 bytes repeats them.
        std::iota(view.planes[0].data, view.planes[0].data + bytes(), first);
    }

    u32 bytes() const { return width * height * 3 / 2; }
    u32 luma(u32 x, u32 y) const { return view.planes[0].line(y)[x]; }
    // Chroma bytes lie in pairs of U and V; this reads the V of pair x.
    u32 chroma(u32 x, u32 y) const { return view.planes[1].line(y)[x * 2 + 1]; }

    // Chroma starts right after the luma. Its lines are as long as luma lines, since one pair of
    // bytes stands for two pixels across.
    SOC_GFX_IMAGE image() const
    {
        return {{width, height},
                SOC_FORMAT_NV12,
                {phyAddr, phyAddr + width * height, 0},
                {width, width, 0}};
    }
};

} // namespace

// A quarter turn sends (x, y) to (height - 1 - y, x), so (1, 0) of 6 x 4 lands on (3, 1). With the
// mirror first, (1, 0) becomes (4, 0) and then (3, 4); turning first would end at (0, 1).
TEST(BoardPicture, TurnsAreClockwiseAfterTheMirror)
{
    // Where the pixel (1, 0) of a 6 x 4 picture goes; chroma pixel (1, 0) of its 3 x 2.
    struct {
        u32 direction;
        u32 width;
        u32 x, y;
        u32 chromaX, chromaY;
    } cases[] = {
        {0, 6, 1, 0, 1, 0},
        {SOC_TURN_90, 4, 3, 1, 1, 1},
        {SOC_TURN_180, 6, 4, 3, 1, 1},
        {SOC_TURN_270, 4, 0, 4, 0, 1},
        {SOC_MIRROR_X, 6, 4, 0, 1, 0},
        {SOC_MIRROR_Y, 6, 1, 3, 1, 1},
        {SOC_MIRROR_XY, 6, 4, 3, 1, 1},
        {SOC_MIRROR_X | SOC_TURN_90, 4, 3, 4, 1, 1},
    };
    for (const auto &c : cases) {
        TestPicture source(6, 4, 10);
        // A turn keeps the 24 pixels, so the height follows from the width: 24 / 4 = 6. The source
        // holds 10 to 45 and this one starts with 100 to 135, so a pixel left undrawn cannot pass
        // for a right one.
        TestPicture result(c.width, 24 / c.width, 100);
        SOC_GFX_TURN turn = {source.image(), result.image(), {0, 0, 6, 4}, 0, 0, c.direction};
        ASSERT_EQ(hd_gfx_rotate(&turn), 0) << std::hex << c.direction;
        EXPECT_EQ(result.luma(c.x, c.y), source.luma(1, 0)) << std::hex << c.direction;
        EXPECT_EQ(result.chroma(c.chromaX, c.chromaY), source.chroma(1, 0))
            << std::hex << c.direction;
    }
}

// One map collects four steps and draws once; the other way draws a picture after each step. Both
// must agree byte for byte, which fails if the collected steps round differently or are applied in
// another order.
TEST(BoardPicture, StepsAddUpLikeOneAfterTheOther)
{
    TestPicture source(40, 30, 0);
    PictureMap once(40, 30);
    once.crop({4, 6, 32, 20});
    // The quarter turn swaps the sides from 32 x 20 to 20 x 32, and the scale and crop that follow
    // count in the turned picture.
    once.turn(SOC_TURN_270 | SOC_MIRROR_X);
    once.scale(30, 48);
    once.crop({10, 8, 16, 40});
    TestPicture together(16, 40, 1);
    once.draw(source.view, together.view);

    // Each picture has the size its step produces and starts with other bytes than the rest, so a
    // draw that does nothing is noticed.
    TestPicture cut(32, 20, 2), turned(20, 32, 3), scaled(30, 48, 4), apart(16, 40, 5);
    PictureMap first(40, 30), second(32, 20), third(20, 32), fourth(30, 48);
    first.crop({4, 6, 32, 20});
    first.draw(source.view, cut.view);
    second.turn(SOC_TURN_270 | SOC_MIRROR_X);
    second.draw(cut.view, turned.view);
    third.scale(30, 48);
    third.draw(turned.view, scaled.view);
    fourth.crop({10, 8, 16, 40});
    fourth.draw(scaled.view, apart.view);
    // The 960 bytes cover both planes, 640 of luma and 320 of chroma, because they lie in one
    // piece.
    EXPECT_EQ(memcmp(together.view.planes[0].data, apart.view.planes[0].data, apart.bytes()), 0);
}

// A target pixel takes the source pixel under its centre, (2 * i + 1) * source / (2 * target). The
// region is 4 wide and 12 high, so the two directions scale differently.
TEST(BoardPicture, ScalingTakesTheNearestPixelAndStaysInItsRegion)
{
    TestPicture source(8, 8, 0);
    TestPicture result(16, 16, 0);
    // The source holds 0 to 95, so 255 marks bytes that were not drawn.
    memset(result.view.planes[0].data, 255, result.bytes());
    SOC_GFX_SCALE scale = {source.image(), result.image(), {0, 0, 8, 8}, {4, 4, 4, 12}, 0};
    ASSERT_EQ(hd_gfx_scale(&scale), 0);
    // Across, 1 * 8 / 8 is 1; down, 1 * 8 / 24 is 0. The first target pixel therefore shows (1, 0)
    // and not the corner.
    EXPECT_EQ(result.luma(4, 4), source.luma(1, 0));
    EXPECT_EQ(result.luma(7, 15), source.luma(7, 7));
    EXPECT_EQ(result.luma(5, 9), source.luma(3, 3)); // (2 * 5 + 1) * 8 / 24
    // In chroma the region is 2 x 6 at (2, 2), taken from 4 x 4 pairs: 1 * 4 / 4 = 1 across and 1
    // * 4 / 12 = 0 down.
    EXPECT_EQ(result.chroma(2, 2), source.chroma(1, 0));
    // Just left of, right of and above the region.
    for (auto [x, y] : {std::pair{3, 8}, {8, 8}, {5, 3}})
        EXPECT_EQ(result.luma(x, y), 255U);
    EXPECT_EQ(result.chroma(1, 3), 255U);
    EXPECT_EQ(result.chroma(4, 3), 255U);

    // 4 + 13 is 17, one line more than the target has.
    scale.dst_region.h = 13;
    EXPECT_NE(hd_gfx_scale(&scale), 0);
    scale.dst_region.h = 12;
    // x + width wraps round to 7 in 32 bits, so a plain comparison of that sum with the picture's
    // width would let it through.
    scale.src_region = {0xFFFFFFFF, 0, 8, 8};
    EXPECT_NE(hd_gfx_scale(&scale), 0);
    scale.src_region = {0, 0, 8, 8};
    // The luma address is still right; a wrong chroma address alone must be enough to refuse.
    scale.dst_img.p_phy_addr[1] = 0x1000;
    EXPECT_NE(hd_gfx_scale(&scale), 0);
}

// One block holds both images: pixels 0 to 3 are the cursor, and 4 to 15 are the screen in three
// lines of four.
TEST(BoardPicture, CopiesSpareTheColourKey)
{
    u32 phyAddr = board::blockPhyAddr(board::makeBlock(64));
    auto *pixels = reinterpret_cast<u32 *>(board::memoryAt(phyAddr, 64));
    std::iota(pixels, pixels + 16, 0);
    SOC_GFX_IMAGE cursor = {{4, 1}, SOC_FORMAT_ARGB, {phyAddr, 0, 0}, {16, 0, 0}};
    SOC_GFX_IMAGE screen = {{4, 3}, SOC_FORMAT_ARGB, {phyAddr + 16, 0, 0}, {16, 0, 0}};
    SOC_GFX_COPY copy = {cursor, screen, {0, 0, 3, 1}, 1, 1, 1, 255};
    ASSERT_EQ(hd_gfx_copy(&copy), 0);
    // The second screen line held 8 to 11. Cursor pixels 0 and 2 land on its second and last
    // place, while pixel 1 equals the key and leaves the 10 standing.
    EXPECT_EQ(std::vector<u32>(pixels + 8, pixels + 12), (std::vector<u32>{8, 0, 10, 2}));
    copy.colourKey = 0;
    ASSERT_EQ(vendor_gfx_copy_no_flush(&copy), 0);
    // With another key pixel 1 is copied too. The place before it already holds 0 from the first
    // copy, so it tells nothing about the key.
    EXPECT_EQ(std::vector<u32>(pixels + 8, pixels + 12), (std::vector<u32>{8, 0, 1, 2}));
    // Three pixels from column 2 would need five columns, and the screen has four.
    copy.dstX = 2;
    EXPECT_NE(hd_gfx_copy(&copy), 0);
}

// Red goes to ARGB and back through the same call, which takes its direction from the two image
// formats. The tolerance of 2 leaves room for rounding.
TEST(BoardPicture, ConvertsColoursBothWays)
{
    TestPicture source(4, 2, 0), back(4, 2, 0);
    memset(source.view.planes[0].data, 82, 8); // pure red
    for (u32 i = 0; i < 2; i++)
        memcpy(source.view.planes[1].data + 2 * i, "\x5A\xF0", 2);
    u32 argb = board::blockPhyAddr(board::makeBlock(32));
    SOC_GFX_IMAGE image = {{4, 2}, SOC_FORMAT_ARGB, {argb, 0, 0}, {16, 0, 0}};
    SOC_GFX_CONVERT convert = {source.image(), image};
    ASSERT_EQ(hd_gfx_color_transform(&convert), 0);
    const u8 *pixel = board::memoryAt(argb, 4);
    // An ARGB pixel is a little-endian word, so its bytes lie as blue, green, red, alpha.
    EXPECT_NEAR(pixel[2], 255, 2);
    EXPECT_NEAR(pixel[1], 0, 2);
    EXPECT_NEAR(pixel[0], 0, 2);
    convert = {image, back.image()};
    ASSERT_EQ(hd_gfx_color_transform(&convert), 0);
    // Reads the last pixel and the last chroma pair, so the whole picture must have been
    // converted. Before the call they held 7 and 11.
    EXPECT_NEAR(back.luma(3, 1), 82, 2);
    EXPECT_NEAR(back.chroma(1, 0), 240, 2);
}

TEST(BoardPicture, CurveChangesEveryLumaByteInPlace)
{
    TestPicture picture(8, 4, 0);
    u32 phyAddr = board::blockPhyAddr(board::makeBlock(256));
    u8 *curve = board::memoryAt(phyAddr, 256);
    for (u32 i = 0; i < 256; i++)
        curve[i] = 255 - i;
    // The record gets this plane as both source and target, which makes the change happen in
    // place.
    SOC_GFX_CURVE::Plane luma = {picture.phyAddr, 8, 8, 4};
    SOC_GFX_CURVE record = {SOC_GFX_CURVE_COMMAND, 2, luma, luma, {1, 13}, phyAddr};
    ASSERT_EQ(vendor_gfx_grph_trigger(&record), 0);
    // The last luma byte is 3 * 8 + 7 = 31 before the curve inverts it.
    EXPECT_EQ(picture.luma(7, 3), 255U - 31);
    // Chroma begins at byte 32, so its first V is 33. It has to stay as it was, since the planes
    // named in the record end with the luma.
    EXPECT_EQ(picture.chroma(0, 0), 33U);
}

TEST(BoardPicture, FrameRecordsAreReadAsTheirCallersFillThem)
{
    SOC_VIDEO_FRAME made = {};
    // Set beforehand to show that makeFrame fills in its own fields and leaves the caller's words
    // alone.
    made.callerWords[1] = 77;
    auto picture = board::makeFrame(made, {1922, 1080, 5, 123456});
    ASSERT_TRUE(picture);
    // Lines are rounded up to a multiple of 16: 1922 becomes 121 * 16 = 1936, and the chroma
    // address follows from that length, not from the width.
    EXPECT_EQ(made.lineOffset[0], 1936U);
    EXPECT_EQ(made.phyAddr[1], made.phyAddr[0] + 1936 * 1080);
    EXPECT_EQ(made.callerWords[1], 77U);
    EXPECT_EQ(made.frameCount, 5U);

    SOC_VIDEO_FRAME bare = {}; // one plane, and its size only there
    bare.pixelFormat = SOC_FORMAT_NV12;
    bare.planeWidth[0] = 640;
    bare.planeHeight[0] = 480;
    bare.phyAddr[0] = made.phyAddr[0];
    auto view = board::openPicture(bare);
    ASSERT_TRUE(view);
    EXPECT_EQ(view->width, 640U);
    // With no chroma address given, chroma is taken to start right behind 640 * 480 bytes of luma.
    EXPECT_EQ(view->planes[1].data, picture->planes[0].data + 640 * 480);

    // 8192 * 480 is 3,932,160 bytes of luma alone, while the frame made above takes 1936 * 1080 *
    // 3 / 2 = 3,136,320.
    bare.lineOffset[0] = 8192; // the last lines leave the block
    EXPECT_FALSE(board::openPicture(bare));
    EXPECT_TRUE(board::dropBlock(made.block));
    // The record still holds its old addresses, but they no longer open once the block is gone.
    EXPECT_FALSE(board::openPicture(made));

    // The last value replaces the rounding to 16: 150 becomes 152, where 16 would have given 160.
    auto narrow = board::makeFrame(made, {150, 100, 0, 0, SOC_FORMAT_NV12, 4});
    ASSERT_TRUE(narrow);
    EXPECT_EQ(made.lineOffset[1], 152U);
}
