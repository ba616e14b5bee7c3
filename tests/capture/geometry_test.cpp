// Picture size, rotation and crop window that consumers of frames read.
#include "capture/capt_geometry.h"

#include <gtest/gtest.h>

#include "dsp/capture.h"
#include "tests/support/test_host.h"

namespace {

// Sends centre offsets and crop rectangles to the library as host commands and compares the crop
// window that Capt_drvGetCropScaleInfo then returns. The settings stay in the library between
// commands, so an expected window can rest on several earlier lines and their order matters. The
// second test asks for the picture size per device type on a board that rotates its pictures.
struct Window {
    u32 mode, x, y, width, height;

    bool operator==(const Window &) const = default;
    friend std::ostream &operator<<(std::ostream &out, const Window &window)
    {
        return out << window.mode << ": " << window.x << ", " << window.y << ", " << window.width
                   << " x " << window.height;
    }
};

Window cropWindow()
{
    CAPT_CROP_SCALE crops[2];
    EXPECT_EQ(Capt_drvGetCropScaleInfo(crops), 0);
    return {crops[0].mode, crops[0].uiX, crops[0].uiY, crops[0].uiW, crops[0].uiH};
}

i32 setOffset(u32 mode, i32 x, i32 y)
{
    return TestHost::send(HOST_CMD_CAPT_SET_OFFSET, 0, CAPT_CENTER_OFFSET{mode, x, y});
}

i32 setCrop(u32 mode, u32 x, u32 y, u32 width, u32 height)
{
    return TestHost::send(HOST_CMD_CAPT_SET_VIDEO_PARAM, 0,
                          CAPT_CROP_PRM{mode, 0, x, y, width, height});
}

} // namespace

TEST(Geometry, CropFollowsOffsetAndRectangle)
{
    TestHost host(121);
    ASSERT_EQ(host.start(), 0);
    // Moving the centre by n takes 2n pixels off one side: 956 gives x = 1912 and leaves 1920 -
    // 1912 = 8 columns. With 957 only 6 would be left, which is refused below.
    EXPECT_EQ(setOffset(1, 956, 0), 0);
    EXPECT_EQ(cropWindow(), (Window{1, 1912, 0, 8, 1080}));
    EXPECT_EQ(setOffset(1, -10, 20), 0);
    EXPECT_EQ(cropWindow(), (Window{1, 0, 40, 1900, 1040}));
    EXPECT_EQ(setOffset(1, 957, 0), -1);
    EXPECT_EQ(setOffset(1, INT32_MIN, 0), -1);
    EXPECT_EQ(setOffset(1, 0, 537), -1); // the horizontal half stays
    // The two calls refused for their x did not touch the vertical half, so 40 and 1040 still come
    // from the offset (-10, 20).
    EXPECT_EQ(cropWindow(), (Window{1, 0, 40, 1920, 1040}));
    EXPECT_EQ(setOffset(0, 5, 5), 0);
    EXPECT_EQ(cropWindow(), (Window{0, 0, 0, 1920, 1080}));

    // The rectangle counts in the whole picture and shrinks into the window.
    ASSERT_EQ(setOffset(1, 480, 0), 0);
    EXPECT_EQ(setCrop(1, 0, 0, 1920, 1080), 0);
    EXPECT_EQ(cropWindow(), (Window{1, 960, 0, 960, 1080}));
    // The window is half as wide as the picture, so x becomes 960 + 100 / 2 = 1010 and the width
    // 206 / 2 = 103, which is cut to 100. Vertically nothing is scaled.
    EXPECT_EQ(setCrop(1, 100, 50, 206, 104), 0);
    Window shrunk = {1, 1010, 50, 100, 104};
    EXPECT_EQ(cropWindow(), shrunk);
    EXPECT_EQ(setCrop(1, 1000, 0, 1000, 100), -1);
    EXPECT_EQ(setCrop(1, 0, 0, 3, 100), -1);
    EXPECT_EQ(setCrop(1, 0, 0, 6, 100), -1); // 3 pixels of the window: nothing is left
    EXPECT_EQ(host.send(HOST_CMD_CAPT_SET_VIDEO_PARAM), -1);
    EXPECT_EQ(cropWindow(), shrunk);
    // Mode 0 drops the rectangle but not the offset, so the window of the offset comes back.
    EXPECT_EQ(setCrop(0, 0, 0, 0, 0), 0);
    EXPECT_EQ(cropWindow(), (Window{1, 960, 0, 960, 1080}));
}

TEST(Geometry, RotationComesFromTheBoard)
{
    ASSERT_EQ(TestHost(108).start(), 0);
    VIDEO_MATRIX_INFO info = {};
    for (u32 type : {CAPT_DEV_VISIBLE, CAPT_DEV_INFRARED}) {
        // The type is the input of the query and has to be set before each call.
        info.dev_type = type;
        ASSERT_EQ(Capt_drvGetSrcPicInfo(&info), 0);
        EXPECT_EQ(info.dev_type, type);
        EXPECT_EQ(info.rotation, 1U);
        EXPECT_EQ(info.width, 1080U);
        EXPECT_EQ(info.height, 1920U);
        EXPECT_EQ(info.captWidth, 1920U);
        EXPECT_EQ(info.captHeight, 1080U);
    }
    info.dev_type = CAPT_DEV_USB;
    ASSERT_EQ(Capt_drvGetSrcPicInfo(&info), 0);
    EXPECT_EQ(info.width, 1600U);
    info.dev_type = 4;
    EXPECT_EQ(Capt_drvGetSrcPicInfo(&info), -1);

    EXPECT_EQ(setOffset(1, 100, 100), 0); // no effect without a scaled capture output
    EXPECT_EQ(cropWindow(), (Window{0, 0, 0, 0, 0}));
}
