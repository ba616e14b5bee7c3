// Colour arithmetic and conversions between picture layouts.
#include "dsp/colour.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "picture/colour_tables.h"

namespace {

using Bytes = std::vector<u8>;

// The size is the seed, so two calls with the same size return the same bytes.
Bytes noise(size_t size)
{
    std::mt19937 random(static_cast<u32>(size));
    Bytes bytes(size);
    std::ranges::generate(bytes, [&] { return static_cast<u8>(random()); });
    return bytes;
}

// The result starts as zeros, so a mode that writes nothing shows up as {0, 0, 0}.
std::array<u8, 3> convert(u8 a, u8 b, u8 c, u32 mode)
{
    std::array<u8, 3> out = {};
    VCA_cvt_color_pix(a, b, c, &out[0], &out[1], &out[2], mode);
    return out;
}

using Triple = std::array<u8, 3>;

} // namespace

TEST(Colour, TablesHoldTheRoundedProducts)
{
    struct {
        const ColourTable &table;
        // The factor times 1000, and the index at which the product is 0: 16 for luma and 128 for
        // chroma on the way back to RGB.
        i32 thousandths, origin;
    } cases[] = {
        {Y_R, 257, 0},    {Y_G, 504, 0},   {Y_B, 98, 0},    {U_R, 148, 0},    {U_G, 291, 0},
        {U_B, 439, 0},    {V_R, 439, 0},   {V_G, 368, 0},   {V_B, 71, 0},     {R_Y, 1164, 16},
        {R_V, 1596, 128}, {G_V, 813, 128}, {G_U, 392, 128}, {B_U, 2017, 128},
    };
    for (const auto &[table, thousandths, origin] : cases)
        for (i32 i = 0; i < 256; i++) {
            // 98 * 250 is 24500, exactly half way; the formula below makes 25 of it, but the table
            // holds 24.
            const bool isHalfRoundedDown = &table == &Y_B && i == 250;
            // Integer division cuts towards 0, so negative products do not round to the nearest:
            // R_Y[0] is (-18624 + 500) / 1000 = -18, not -19.
            EXPECT_EQ(table[i], (thousandths * (i - origin) + 500) / 1000 - isHalfRoundedDown)
                << thousandths << " x " << i - origin;
        }
    EXPECT_EQ(Y_B[250], 24);
    EXPECT_EQ(G_U[127], 0) << "halves below 0 are cut, not rounded down";
    EXPECT_EQ(div_table[255], 4096);
    EXPECT_EQ(hdiv_table180[1], 122880);
    EXPECT_EQ(hdiv_table180[0], 0);
}

TEST(Colour, ConvertsOnePixel)
{
    // Pure red: Y is 16 + 66, U is 128 - 38 and V is 128 + 112, each product rounded on its own.
    EXPECT_EQ(convert(255, 0, 0, 0), (Triple{82, 90, 240}));
    EXPECT_EQ(convert(16, 128, 128, 1), (Triple{0, 0, 0}));
    EXPECT_EQ(convert(235, 128, 128, 1), (Triple{255, 255, 255}));
    // Red is 278 + 203 and is cut to 255, while green is 278 - 103 - 50 = 125 and needs no clamp.
    EXPECT_EQ(convert(255, 255, 255, 1), (Triple{255, 125, 255})) << "clamped above";
    // Luma 0 counts as -18; green still gets 103 and 49 from the negative chroma, which makes 134.
    EXPECT_EQ(convert(0, 0, 0, 1), (Triple{0, 134, 0})) << "clamped below";
    EXPECT_EQ(convert(1, 2, 3, 3), (Triple{0, 0, 0})) << "no such conversion";

    EXPECT_EQ(convert(90, 128, 128, 2), (Triple{0, 0, 86})) << "grey has neither hue nor depth";
    // Hue is stored in half degrees, so green's 120 degrees are 60 and blue's 240 are 120. Green
    // loses a little on the way through YUV and returns as (1, 253, 2), hence a saturation of 255
    // * 252 / 253, about 254.
    for (auto [rgb, hue, saturation] : std::vector<std::tuple<Triple, u8, u8>>{
             {{255, 0, 0}, 0, 255}, {{0, 255, 0}, 60, 254}, {{0, 0, 255}, 120, 255}}) {
        Triple yuv = convert(rgb[0], rgb[1], rgb[2], 0);
        Triple hsv = convert(yuv[0], yuv[1], yuv[2], 2);
        EXPECT_EQ(hsv[0], hue);
        EXPECT_EQ(hsv[1], saturation);
    }
    EXPECT_EQ(VCA_cvt_YUV2HSV_pix(1, 2, 3, nullptr, nullptr, nullptr), -1);
}

TEST(Colour, LayoutsCarryTheSamePicture)
{
    constexpr u32 w = 10, h = 6, size = w * h * 3 / 2;
    Bytes i420 = noise(size);
    Bytes nv12(size), nv21(size), back(size), planes[3];
    SAL_I420ToNV12(i420.data(), nv12.data(), w, h);
    // Chroma rows are w bytes long in NV12 but w / 2 in I420, and the V plane of I420 starts at w
    // * h * 5 / 4.
    EXPECT_EQ(nv12[w * h + w + 2], i420[w * h + w / 2 + 1]) << "U of the second pair and row";
    EXPECT_EQ(nv12[w * h + w + 3], i420[w * h * 5 / 4 + w / 2 + 1]);
    SAL_I420ToNV21(i420.data(), nv21.data(), w, h);
    // The way over NV21 must end in the same bytes as the direct conversion, which proves that the
    // swap loses nothing.
    SAL_NV21ToNV12(nv21.data(), back.data(), w, h);
    EXPECT_EQ(back, nv12);
    // A stride equal to the width means no padding, so the first picture must come back whole.
    NV12ToAlignSAL_I420(nv12.data(), back.data(), w, h, w);
    EXPECT_EQ(back, i420);

    for (Bytes &bgry : planes)
        bgry.resize(w * h * 4);
    SAL_NV12ToBGRY(nv12.data(), w, h, planes[0].data());
    SAL_NV21ToBGRY(nv21.data(), w, h, planes[1].data());
    SAL_Y420ToBGRY(i420.data(), w, h, planes[2].data());
    EXPECT_EQ(planes[0], planes[1]);
    EXPECT_EQ(planes[0], planes[2]);
    // Column 5 of row 3 belongs to pair 2 of chroma row 1, whose U is 4 bytes into that row.
    const u32 at = 3 * w + 5;
    Triple rgb = convert(nv12[at], nv12[w * h + w + 4], nv12[w * h + w + 5], 1);
    EXPECT_EQ(planes[0][at], rgb[2]);
    EXPECT_EQ(planes[0][at + w * h], rgb[1]);
    EXPECT_EQ(planes[0][at + 2 * w * h], rgb[0]);
    EXPECT_EQ(planes[0][at + 3 * w * h], nv12[at]);

    // A missing input is reported on standard output, so the text is captured to check it.
    testing::internal::CaptureStdout();
    SAL_I420ToNV12(nullptr, back.data(), w, h);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Input NULL!\n");
}

TEST(Colour, StridesLeaveRoomBehindEachRow)
{
    constexpr u32 w = 6, h = 4, stride = 10, pitch = 12, dstHeight = 8;
    Bytes i420 = noise(w * h * 3 / 2);
    Bytes nv12(pitch * (dstHeight + h / 2), 0xEE);
    // With 10 given as the stride, the rows land 12 bytes apart, and the chroma starts behind
    // dstHeight rows rather than behind h.
    SAL_I420ToAlignNV12(i420.data(), nv12.data(), w, h, stride, dstHeight);
    EXPECT_EQ(nv12[3 * pitch + 5], i420[3 * w + 5]);
    EXPECT_EQ(nv12[3 * pitch + 6], 0xEE);
    // The third pair of the second chroma row: in I420 that is sample 3 + 2 = 5 of each chroma
    // plane, and each of these planes has 6 samples.
    EXPECT_EQ(nv12[pitch * dstHeight + pitch + 4], i420[w * h + 5]);
    EXPECT_EQ(nv12[pitch * dstHeight + pitch + 5], i420[w * h + 6 + 5]);

    Bytes packed(w * h * 3 / 2);
    SAL_I420ToNV12(i420.data(), packed.data(), w, h);
    Bytes wide(stride * h * 3 / 2, 0xEE);
    // Here the stride of 10 is used as it is: luma rows lie 10 bytes apart and chroma rows 5.
    NV12ToAlignSAL_I420(packed.data(), wide.data(), w, h, stride);
    EXPECT_EQ(wide[3 * stride + 5], i420[3 * w + 5]);
    EXPECT_EQ(wide[stride * h + stride / 2 + 2], i420[w * h + 5]);
    EXPECT_EQ(wide[stride * h * 5 / 4 + stride / 2 + 2], i420[w * h + 6 + 5]);
}

TEST(Colour, OddSizesShareTheLastPairAndRow)
{
    constexpr u32 w = 5, h = 3;
    Bytes nv12 = noise(w * h + w); // one chroma row: a read behind it shows under the sanitizer
    Bytes bgry(w * h * 4);
    SAL_NV12ToBGRY(nv12.data(), w, h, bgry.data());
    // Column 4 would need chroma bytes 4 and 5 of a row that has five, so it falls back on bytes 2
    // and 3. Row 2 would need a second chroma row and shares the first.
    for (u32 at : {4U, 2 * w + 4})
        EXPECT_EQ(bgry[at], convert(nv12[at], nv12[w * h + 2], nv12[w * h + 3], 1)[2]) << at;

    Bytes line = noise(7);
    SAL_NV12ToBGRY(line.data(), 7, 1, bgry.data());
    EXPECT_EQ(bgry[6], convert(line[6], 128, 128, 1)[2]) << "no chroma at all";

    Bytes rgb = noise(w * h * 3);
    // nv12 has room for one chroma row of five bytes, so the writer has to stop there as well.
    SAL_RGBPackToNV12(rgb.data(), w, h, nv12.data());
    EXPECT_EQ(nv12[w * h - 1], convert(rgb[42], rgb[43], rgb[44], 0)[0]);
}

TEST(Colour, ChromaOfABlockIsSampledOrAveraged)
{
    // Pixels whose U is 100 and 101.
    auto pixelOf = [](u8 u) {
        // Red and green stay at 150, so U rises with blue alone. If no blue gives the wanted U,
        // the result is black and the checks below fail.
        for (u32 blue = 0; blue < 256; blue++)
            if (convert(150, 150, static_cast<u8>(blue), 0)[1] == u)
                return Triple{150, 150, static_cast<u8>(blue)};
        return Triple{};
    };
    const Triple low = pixelOf(100), high = pixelOf(101);
    // The rounded mean of the first block is 401 / 4, so 100, and of the second 402 / 4, so 101.
    // Sampling the lower left pixel gives the same two values; sampling the upper left would give
    // 100 twice.
    for (auto [block, u] : std::vector<std::pair<std::array<Triple, 4>, u8>>{
             {{low, low, low, high}, 100}, {{low, low, high, high}, 101}}) {
        u8 nv12[6], i420[6];
        SAL_RGBPackToNV12(block[0].data(), 2, 2, nv12);
        SAL_RGBPackToYUV420(block[0].data(), 2, 2, i420);
        EXPECT_EQ(nv12[4], u);
        EXPECT_EQ(i420[4], u);
        EXPECT_EQ(i420[5], nv12[5]);
    }

    // Planes of blue, green, red and luma: the means of 10..13, 20..23 and 30..33.
    u8 bgry[16] = {10, 11, 12, 13, 20, 21, 22, 23, 30, 31, 32, 33, 1, 2, 3, 4};
    u8 nv21[6];
    SAL_BGRYToNV21(bgry, 2, 2, nv21);
    // The means 31.5, 21.5 and 11.5 are cut, not rounded. The planes run blue, green, red, but the
    // conversion takes red first.
    Triple mean = convert(31, 21, 11, 0);
    // Luma is copied from the fourth plane, and NV21 puts V before U.
    EXPECT_EQ(Bytes(nv21, nv21 + 6), (Bytes{1, 2, 3, 4, mean[2], mean[1]}));
}

TEST(Colour, CutsSizesToMultiplesOf16)
{
    Bytes i420 = noise(100 * 50 * 3 / 2);
    Bytes cut(96 * 48 * 3 / 2);
    u32 w = 100, h = 50;
    ASSERT_EQ(SAL_I420To16Align(&w, &h, i420.data(), cut.data()), 0);
    EXPECT_EQ(w, 96U);
    EXPECT_EQ(h, 48U);
    // The last byte of each plane is compared, as an error in a row length or plane start adds up
    // by then. The source planes start at 0, 5000 and 6250.
    EXPECT_EQ(cut[47 * 96 + 95], i420[47 * 100 + 95]);
    EXPECT_EQ(cut[96 * 48 + 23 * 48 + 47], i420[5000 + 23 * 50 + 47]);
    EXPECT_EQ(cut[96 * 48 * 5 / 4 + 23 * 48 + 47], i420[5000 + 1250 + 23 * 50 + 47]);

    // The call above wrote the cut size back, so both have to be set again.
    w = 100;
    h = 50;
    ASSERT_EQ(SAL_NV21To16Align(&w, &h, i420.data(), cut.data()), 0);
    EXPECT_EQ(cut[96 * 48 + 23 * 96 + 95], i420[5000 + 23 * 100 + 95]);
    // 96 x 48 needs no cut, so the picture is copied unchanged, this time from cut back into i420.
    ASSERT_EQ(SAL_NV21To16Align(&w, &h, cut.data(), i420.data()), 0);
    EXPECT_EQ(w, 96U);
    EXPECT_TRUE(std::equal(cut.begin(), cut.end(), i420.begin()));
    EXPECT_EQ(SAL_I420To16Align(&w, &h, nullptr, cut.data()), -1);
}
