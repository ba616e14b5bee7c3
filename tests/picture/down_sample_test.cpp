// Down-sampling with bands: which source pixels arrive where.
#include "picture/down_sample.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

using Bytes = std::vector<u8>;

// Each call starts from the default seed, so tests get the same bytes whatever order they run in.
Bytes noise(size_t size)
{
    std::mt19937 random;
    Bytes bytes(size);
    std::ranges::generate(bytes, [&] { return static_cast<u8>(random()); });
    return bytes;
}

// A half is rounded up: 3 and 4 give 4. The sum is an int and cannot wrap.
u8 mean(u8 a, u8 b)
{
    return static_cast<u8>((a + b + 1) / 2);
}

} // namespace

TEST(DownSample, KeepsTheAspectWithBandsAboveAndBelow)
{
    Bytes src = noise(1920 * 1080 * 3 / 2);
    Bytes dst(640 * 480 * 3 / 2);
    // Both sides shrink by 3, which makes 640 x 360 and leaves (480 - 360) / 2 = 60 rows for each
    // band.
    ZORDS_FRAME_PRM prm = {src.data(), 1920, 1080, 1920, 0, dst.data(), 640, 480};
    ASSERT_EQ(ZORDS_DownSmpOneFrame_NV12(&prm), 1U);
    const u8 *uv = &dst[640 * 480];
    const u8 *srcUv = &src[1920 * 1080];
    // The outermost rows, and those that touch the picture, which fills rows 60 to 419.
    for (u32 y : {0, 59, 420, 479})
        EXPECT_TRUE(std::all_of(&dst[y * 640], &dst[y * 640 + 640], [](u8 l) { return l == 251; }));
    for (u32 y : {0, 29, 210, 239})
        EXPECT_TRUE(std::all_of(uv + y * 640, uv + y * 640 + 640, [](u8 c) { return c == 128; }));
    for (auto [x, y] : {std::pair{0U, 0U}, {639U, 0U}, {5U, 7U}, {639U, 359U}}) {
        // Output row y takes the middle one of its three source rows, and each pixel is the mean
        // of the first two of its three columns.
        const u8 *row = &src[(1 + 3 * y) * 1920];
        EXPECT_EQ(dst[(60 + y) * 640 + x], mean(row[3 * x], row[3 * x + 1])) << x << ", " << y;
        // Chroma follows the same rule in pairs: three source pairs, or 6 bytes, for each output
        // pair, so a U is averaged with the U two bytes on.
        const u8 *pairs = srcUv + (1 + 3 * (y / 2)) * 1920 + x / 2 * 6;
        const u8 *out = uv + (30 + y / 2) * 640 + x / 2 * 2;
        EXPECT_EQ(out[0], mean(pairs[0], pairs[2])) << x << ", " << y;
        EXPECT_EQ(out[1], mean(pairs[1], pairs[3])) << x << ", " << y;
    }
}

TEST(DownSample, TallPicturesGetBandsLeftAndRight)
{
    // Four columns are cut off, and two rows before the chroma plane.
    Bytes src = noise(1084 * 1922 * 3 / 2);
    Bytes dst(480 * 640 * 3 / 2);
    // 1084 is the source stride and 2 the rows between luma and chroma. The picture becomes 360 x
    // 640, with bands of 60 columns at either side.
    ZORDS_FRAME_PRM prm = {src.data(), 1080, 1920, 1084, 2, dst.data(), 480, 640};
    ASSERT_EQ(ZORDS_DownSmpOneFrame_NV12(&prm), 1U);
    const u8 *row = &dst[100 * 480];
    EXPECT_EQ(row[59], 251);
    EXPECT_EQ(row[60], mean(src[301 * 1084], src[301 * 1084 + 1]));
    // The last picture column is 419 - 60 = 359, and three times that is source column 1077.
    EXPECT_EQ(row[419], mean(src[301 * 1084 + 1077], src[301 * 1084 + 1078]));
    EXPECT_EQ(row[420], 251);
    row = &dst[480 * 640 + 100 * 480];
    // The chroma starts behind all 1922 rows, the two extra ones included.
    const u8 *pairs = &src[1084 * 1922 + 301 * 1084];
    EXPECT_EQ(row[59], 128);
    EXPECT_EQ(row[60], mean(pairs[0], pairs[2]));
    EXPECT_EQ(row[420], 128);
}

TEST(DownSample, AllLayoutsAgree)
{
    // The sides shrink by 1.6 and 2.4, neither of them whole, so the layouts also have to agree on
    // how positions are rounded.
    constexpr u32 w = 64, h = 48, outW = 40, outH = 20;
    Bytes i420 = noise(w * h * 3 / 2);
    Bytes nv12 = i420;
    for (u32 i = 0; i < w * h / 4; i++) {
        nv12[w * h + 2 * i] = i420[w * h + i];
        nv12[w * h + 2 * i + 1] = i420[w * h * 5 / 4 + i];
    }
    Bytes fromNv12(outW * outH * 3 / 2), fromI420 = fromNv12, compact = fromNv12, luma = fromNv12;
    ZORDS_FRAME_PRM prm = {nv12.data(), w, h, w, 0, fromNv12.data(), outW, outH};
    ASSERT_EQ(ZORDS_DownSmpOneFrame_NV12(&prm), 1U);
    prm.srcBuf = i420.data();
    prm.dstBuf = fromI420.data();
    ASSERT_EQ(ZORDS_DownSmpOneFrame_I420(&prm), 1U);
    // From here on the stride is 0, and the rows must still be found as if it were the width.
    prm.srcStride = 0;
    prm.dstBuf = compact.data();
    ASSERT_EQ(ZORDS_DownSmpOneFrame(&prm), 1U);
    prm.dstBuf = luma.data();
    // Luma alone is converted, and it is the same in both source layouts, so the I420 source can
    // stay in place.
    ASSERT_EQ(ZORDS_DownSmpOneFrame_Y(&prm), 1U);

    EXPECT_EQ(compact, fromI420);
    const u32 size = outW * outH;
    EXPECT_TRUE(std::equal(&luma[0], &luma[size], &fromNv12[0]));
    for (u32 i = 0; i < size / 4; i++) {
        EXPECT_EQ(fromI420[size + i], fromNv12[size + 2 * i]) << i;
        EXPECT_EQ(fromI420[size * 5 / 4 + i], fromNv12[size + 2 * i + 1]) << i;
    }
}

TEST(DownSample, EveryAllowedSizeStaysWithinItsBuffers)
{
    // The sanitizer watches the edges.
    for (u32 w = 4; w <= 40; w += 12) {
        for (u32 h = 4; h <= 40; h += 4) {
            Bytes src = noise(w * h * 3 / 2);
            for (u32 outW = 2; outW <= w; outW += 2) {
                for (u32 outH = 2; outH <= h; outH += 2) {
                    // The buffer is exactly as large as the picture, so one byte too many leaves
                    // the allocation.
                    Bytes dst(outW * outH * 3 / 2);
                    ZORDS_FRAME_PRM prm = {src.data(), w, h, w, 0, dst.data(), outW, outH};
                    ASSERT_EQ(ZORDS_DownSmpOneFrame_NV12(&prm), 1U);
                    // Without any scaling the result has to be a plain copy, with neither bands
                    // nor averaging.
                    if (outW == w && outH == h) {
                        EXPECT_EQ(dst, src);
                    }
                }
            }
        }
    }
}

TEST(DownSample, RefusesOtherSizes)
{
    // The buffers hold a single byte, so each refusal has to come before any pixel is touched.
    u8 bytes[1];
    const ZORDS_FRAME_PRM good = {bytes, 1920, 1080, 1920, 0, bytes, 642, 480};
    // Each case spoils one field: source sides that are no multiple of 4, an odd width, a height
    // above the source's, a width of 0 and the two missing buffers.
    std::vector<ZORDS_FRAME_PRM> cases(7, good);
    cases[0].srcWidth = 1922;
    cases[1].srcHeight = 1082;
    cases[2].dstWidth = 641;
    cases[3].dstHeight = 1082;
    cases[4].dstWidth = 0;
    cases[5].srcBuf = nullptr;
    cases[6].dstBuf = nullptr;
    for (const ZORDS_FRAME_PRM &prm : cases)
        EXPECT_EQ(ZORDS_DownSmpOneFrame_NV12(&prm), 0x80000000U) << &prm - &cases[0];
    EXPECT_EQ(ZORDS_DownSmpOneFrame(&good), 0x80000000U) << "642 is no multiple of 4";
    EXPECT_EQ(ZORDS_DownSmpOneFrame_NV12(nullptr), 0x80000001U);
}
