// Crops around faces: one case for each way in which a crop comes about, then any face anywhere.
#include "platform/geometry.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "platform/unused/list.h"

namespace {

struct CropCase {
    u32 width;
    u32 height;
    NORM_RECT face;
    SAL_CROP crop;
};

TEST(Crop, EachWayToGrow)
{
    const CropCase cases[] = {
        // large enough at once
        {1920, 1080, {0.45F, 0.40F, 0.10F, 0.20F}, {784, 270, 352, 432}},
        // grown down to the bottom edge, and where its width finds no room
        {1000, 500, {0.26F, 0.06F, 0.62F, 0.77F}, {368, 0, 408, 500}},
        {720, 1280, {0.49F, 0.30F, 0.36F, 0.68F}, {16, 170, 704, 864}},
        // grown to the right edge, and where its height finds no room
        {480, 1280, {0.01F, 0.43F, 0.79F, 0.08F}, {0, 282, 480, 592}},
        {1920, 1080, {0.16F, 0.05F, 0.80F, 0.80F}, {636, 0, 880, 1080}},
        // a face larger than the picture allows
        {352, 432, {0.05F, 0.17F, 0.89F, 0.58F}, {0, 0, 352, 432}},
        // moved back into the picture: down and right of it by rounding, or by far
        {1280, 720, {0.40F, 0.60F, 0.20F, 0.35F}, {432, 204, 420, 516}},
        {640, 480, {0.69F, 0.08F, 0.17F, 0.80F}, {248, 0, 392, 480}},
        {352, 432, {0.20F, 0.09F, 0.78F, 0.87F}, {0, 0, 352, 432}},
    };
    for (const CropCase &one : cases) {
        SAL_CROP crop = {};
        // The ratio of the face models' pictures, 352 x 432.
        EXPECT_EQ(SAL_calCropRectWithRatio(one.width, one.height, 22, 27, 16, 1, &one.face, &crop),
                  0);
        EXPECT_TRUE(std::memcmp(&crop, &one.crop, sizeof(crop)) == 0)
            << one.width << " x " << one.height << ": " << crop.left << ", " << crop.top << ", "
            << crop.width << ", " << crop.height;
    }
}

TEST(Crop, IsInsideThePictureForAnyFace)
{
    std::minstd_rand random;
    auto number = [&](u32 from, u32 to) { return from + random() % (to - from); };
    auto fraction = [&] { return number(0, 1400) / 1000.0F - 0.2F; };
    for (u32 i = 0; i < 20'000; i++) {
        const u32 width = number(1, 2000);
        const u32 height = number(1, 2000);
        const NORM_RECT face = {fraction(), fraction(), fraction(), fraction()};
        SAL_CROP crop = {};
        i32 result = SAL_calCropRectWithRatio(width, height, number(1, 30), number(1, 30),
                                              number(0, 20), number(0, 4), &face, &crop);
        ASSERT_TRUE(crop.width > 0 && crop.left + crop.width <= width);
        ASSERT_TRUE(crop.height > 0 && crop.top + crop.height <= height);
        ASSERT_TRUE(result != 0 || (crop.width % 4 == 0 && crop.height % 4 == 0));
        ASSERT_TRUE(crop.left % 2 == 0 && crop.top % 2 == 0);
    }
}

TEST(Crop, RefusesAPictureThatIsTooSmall)
{
    const NORM_RECT face = {0.4F, 0.4F, 0.2F, 0.2F};
    SAL_CROP crop = {};
    for (u32 width : {20U, 350U}) { // below the ratio, below the smallest crop
        EXPECT_EQ(SAL_calCropRectWithRatio(width, 1080, 22, 27, 16, 1, &face, &crop), -1);
        EXPECT_EQ(crop.width, width);
        EXPECT_EQ(crop.height, 1080U);
    }
    EXPECT_EQ(SAL_calCropRectWithRatio(0, 1080, 22, 27, 16, 1, &face, &crop), -1);
    EXPECT_EQ(SAL_calCropRectWithRatio(1920, 1080, 22, 27, 16, 1, nullptr, &crop), -1);
}

TEST(Geometry, RectanglesMoveBackIntoThePicture)
{
    NORM_RECT rect = {-0.1F, 0.5F, 0.3F, 0.6F};
    EXPECT_EQ(SAL_checkPosInRect(&rect), 0);
    EXPECT_FLOAT_EQ(rect.x, 0);
    EXPECT_FLOAT_EQ(rect.y, 0.4F);
    EXPECT_FLOAT_EQ(rect.w, 0.3F);
    EXPECT_FLOAT_EQ(rect.h, 0.6F);
    EXPECT_EQ(SAL_checkPosInRect(nullptr), -1);

    EXPECT_EQ(SAL_calMaxComDivisor(352, 432), 16);
    EXPECT_EQ(SAL_calMaxComDivisor(7, 7), 7);
    EXPECT_EQ(SAL_calMaxComDivisor(0, 5), -1);
}

TEST(List, KeepsItsOrder)
{
    SAL_LIST head;
    SAL_LIST entries[3];
    SAL_listHeadInit(&head);
    SAL_listAddTail(&entries[1], &head);
    SAL_listAddTail(&entries[2], &head);
    SAL_listAdd(&entries[0], &head);
    const SAL_LIST *link = &head;
    for (const SAL_LIST &entry : entries) {
        EXPECT_EQ(link->next, &entry);
        EXPECT_EQ(entry.prev, link);
        link = &entry;
    }
    EXPECT_EQ(link->next, &head);
    for (SAL_LIST &entry : entries) {
        EXPECT_EQ(SAL_listEmpty(&head), 0);
        SAL_listDel(&entry);
    }
    EXPECT_EQ(SAL_listEmpty(&head), 1);
}

} // namespace
