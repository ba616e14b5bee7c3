// Rectangles in luma planes and the colour chart.
#include "picture/luma_region.h"

#include <gtest/gtest.h>

#include <vector>

TEST(LumaRegion, MeasuresTheMeanOfExactlyItsRectangle)
{
    std::vector<u8> luma(8 * 6, 255);
    for (u32 y = 2; y < 6; y++)
        for (u32 x = 5; x < 8; x++)
            luma[y * 8 + x] = y == 2 ? 40 : 0;
    EXPECT_EQ(SAL_CalAreaAvgLumaInYuv(5, 2, 3, 4, 8, 6, luma.data()), 11);
    EXPECT_EQ(SAL_CalAreaAvgLumaInYuv(5, 3, 3, 3, 8, 6, luma.data()), 1);
    EXPECT_EQ(SAL_CalAreaAvgLumaInYuv(0, 0, 5, 6, 8, 6, luma.data()), 255);
    struct {
        u32 x, y, w, h;
    } outside[] = {{6, 2, 3, 4}, {5, 3, 3, 4}, {0, 0, 0, 6}, {0xFFFFFFFF, 0, 2, 2}, {0, 4, 2, ~0U}};
    for (const auto &[x, y, w, h] : outside)
        EXPECT_EQ(SAL_CalAreaAvgLumaInYuv(x, y, w, h, 8, 6, luma.data()), -1) << x << ", " << y;
}

TEST(LumaRegion, PaintsBoxesAndTheChart)
{
    std::vector<u8> nv21(110 * 70 * 3 / 2);
    ASSERT_EQ(SAL_Create24BitNV21(110, 70, nv21.data()), 0);
    const u8 *pairs = &nv21[110 * 70];
    EXPECT_EQ(nv21[10], 123) << "between two boxes";
    EXPECT_EQ(nv21[40 * 110 + 40], 68) << "the third colour of the third row";
    EXPECT_EQ(nv21[60 * 110], 236) << "white begins the last row";
    EXPECT_EQ(nv21[69 * 110 + 109], 16) << "black ends it";
    EXPECT_EQ(pairs[5 * 110], 128);

    const u8 red[3] = {255, 0, 0};
    ASSERT_EQ(SAL_CreateOneNv21ColorBox(2, 4, 4, 2, 110, 70, red, nv21.data()), 0);
    EXPECT_EQ(nv21[5 * 110 + 5], 82);
    EXPECT_EQ(pairs[2 * 110 + 4], 240);
    EXPECT_EQ(pairs[2 * 110 + 5], 90);
    EXPECT_EQ(SAL_CreateOneNv21ColorBox(3, 4, 4, 2, 110, 70, red, nv21.data()), -1);
    EXPECT_EQ(SAL_Create24BitNV21(108, 70, nv21.data()), -1);
    EXPECT_EQ(SAL_Create24BitNV21(111, 70, nv21.data()), -1);

    u8 cut[8] = {};
    ASSERT_EQ(SAL_CopyYrectFromYuv(4, 4, 4, 2, 110, 70, nv21.data(), cut), 0);
    EXPECT_EQ(cut[5], 82);
    EXPECT_EQ(cut[6], nv21[5 * 110 + 6]);
}
