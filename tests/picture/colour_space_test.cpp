// Conversions chosen by a code: which chroma each pixel takes.
#include "picture/colour_space.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "dsp/colour.h"
#include "picture/colour_tables.h"

namespace {

using Bytes = std::vector<u8>;

// In 4:2:0 these sixteen pixels share four chroma pairs, while 4:4:4 uses all sixteen samples of u
// and v.
constexpr u32 w = 4, h = 4;

class ColourSpace : public testing::Test {
protected:
    ColourSpace() : y(w * h), u(w * h), v(w * h), out{Bytes(w * h), Bytes(w * h), Bytes(w * h)}
    {
        // The default seed gives the planes the same bytes in each run.
        std::mt19937 random;
        for (Bytes *plane : {&y, &u, &v})
            std::ranges::generate(*plane, [&] { return static_cast<u8>(random()); });
        for (u32 i = 0; i < 4; i++)
            uv.insert(uv.end(), {u[i], v[i]});
    }

    void run(const Bytes &a, const Bytes &b, const Bytes &c, u32 code)
    {
        VCA_cvt_color_img(a.data(), b.data(), c.data(), out[0].data(), out[1].data(), out[2].data(),
                          w, h, code);
    }

    /** Pixel `at` must be the conversion of its luma with chroma sample `pair`. */
    void expectPixel(u32 at, u32 pair, u32 mode)
    {
        // The expected bytes come from the one-pixel conversion itself, so a failure here points
        // to the wrong chroma or plane, not to the arithmetic.
        u8 expected[3];
        VCA_cvt_color_pix(y[at], u[pair], v[pair], &expected[0], &expected[1], &expected[2], mode);
        for (u32 plane = 0; plane < 3; plane++)
            EXPECT_EQ(out[plane][at], expected[plane]) << "pixel " << at << ", plane " << plane;
    }

    Bytes y, u, v, uv, out[3];
};

} // namespace

TEST_F(ColourSpace, EachSourceHasItsOwnChroma)
{
    struct {
        u32 code;
        u32 mode;
        // For I420 the pair is y / 2 * 2 + x / 2: pixel 13 is row 3, column 1, and takes pair 2.
        // With semi-planar chroma pixel 3 looks one pair on and takes pair 2, the first of the
        // next chroma row; pixel 15 would need pair 4 and stays at 3.
        u32 pairs[8]; // of pixels 0 to 3 and 12 to 15
    } cases[] = {
        {VCA_I420_TO_RGB, 1, {0, 0, 1, 1, 2, 2, 3, 3}},
        {VCA_I420_TO_HSV, 2, {0, 0, 1, 1, 2, 2, 3, 3}},
        // Odd columns look to their right; behind the last pair there is nothing.
        {VCA_SEMI_TO_RGB, 1, {0, 1, 1, 2, 2, 3, 3, 3}},
        {VCA_SEMI_TO_HSV, 2, {0, 1, 1, 2, 2, 3, 3, 3}},
        {VCA_YUV444_TO_RGB, 1, {0, 1, 2, 3, 12, 13, 14, 15}},
        {VCA_YUV444_TO_HSV, 2, {0, 1, 2, 3, 12, 13, 14, 15}},
        {VCA_RGB_TO_YUV444, 0, {0, 1, 2, 3, 12, 13, 14, 15}},
    };
    for (const auto &[code, mode, pairs] : cases) {
        SCOPED_TRACE(code);
        run(y, code == VCA_SEMI_TO_RGB || code == VCA_SEMI_TO_HSV ? uv : u, v, code);
        for (u32 i = 0; i < 8; i++)
            expectPixel(i < 4 ? i : i + 8, pairs[i], mode);
    }
    Bytes before = out[0];
    // No case above has code 20, so the plane must keep what the last conversion left in it.
    run(y, u, v, 20);
    EXPECT_EQ(out[0], before);
}

TEST_F(ColourSpace, FourByteBuffersKeepTheirFourthByte)
{
    Bytes nv12 = y;
    nv12.insert(nv12.end(), uv.begin(), uv.end());
    Bytes argb(w * h * 4, 0xEE);
    VCA_cvt_YUV4202ARGB_img(nv12.data(), argb.data(), w, h);
    u8 rgb[3];
    VCA_cvt_color_pix(y[15], u[3], v[3], &rgb[0], &rgb[1], &rgb[2], 1);
    // Pixel 15 starts at byte 15 * 4 = 60, and its fourth byte still holds the fill value.
    EXPECT_EQ(Bytes(&argb[60], &argb[60] + 4), (Bytes{rgb[0], rgb[1], rgb[2], 0xEE}));
}

TEST_F(ColourSpace, OddSizesStayInside)
{
    // One chroma row of five bytes; the sanitizer watches its end.
    Bytes luma(5 * 3, 100), pairs(5, 128), planes[3] = {luma, luma, luma};
    // Row 2 would take chroma row 1, and column 4 a sixth byte; pairs holds neither.
    VCA_cvt_YUV420MV2RGB_img(luma.data(), pairs.data(), planes[0].data(), planes[1].data(),
                             planes[2].data(), 5, 3);
    // Chroma of 128 adds nothing, which leaves 1.164 * (100 - 16), rounded to 98.
    EXPECT_EQ(planes[2], Bytes(15, static_cast<u8>(R_Y[100])));
}
