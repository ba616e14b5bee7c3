// A picture on its way to the size that a host asks for.
#include "board/device/control.h"
#include "picture/image_scale.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

struct Size {
    u32 width;
    u32 height;
};

} // namespace

// The order matters: the first step sets the size in out, the second scales into it, and the last
// sets the result on white and writes it back to in.
TEST(ImageScale, SetsThePictureOnWhite)
{
    SAL_FRAME_BUF in = {}, out = {};
    ASSERT_EQ(imageScaleBuffInit(&in, &out), 0);
    struct {
        Size source;
        Size wanted;
        Size target;
        Size picture;
        // What is left over is halved and kept even, because one chroma row serves two luma rows:
        // 640 - 360 gives 140, but 6 gives 2 rather than 3.
        u32 left, top;
    } cases[] = {
        {{1280, 720}, {640, 640}, {640, 640}, {640, 360}, 0, 140},
        {{720, 1280}, {641, 641}, {640, 640}, {360, 640}, 140, 0},
        {{640, 480}, {640, 480}, {640, 480}, {640, 480}, 0, 0},
        {{640, 474}, {640, 480}, {640, 480}, {640, 474}, 0, 2}, // a band of 6 rows: 2 and 4
        {{640, 360}, {1920, 1080}, {1920, 1080}, {1920, 1080}, 0, 0},
    };
    for (const auto &[source, wanted, target, picture, left, top] : cases) {
        SCOPED_TRACE(testing::Message() << source.width << " x " << source.height);
        HAL_salBuffUpdateStruct(&in, source.width, source.height, 2);
        // Flat values survive the scaling unchanged, so each byte tells whether it belongs to the
        // picture or to the white.
        memset(in.virAddr[0], 50, in.stride[0] * source.height);
        memset(in.virAddr[1], 60, in.stride[0] * source.height / 2);

        ASSERT_EQ(imageScaleNV12Pre(&in, &out, wanted.width, wanted.height), 0);
        EXPECT_EQ(out.width, picture.width);
        EXPECT_EQ(out.height, picture.height);
        ASSERT_EQ(imageJpegScaleProc(&in, &out), 0);
        ASSERT_EQ(imageScaleNV12Padding(&out, &in, wanted.width, wanted.height), 0);
        ASSERT_EQ(in.width, target.width);
        ASSERT_EQ(in.height, target.height);

        // Wrong bytes are counted, as a message for each of up to two million pixels would bury
        // the result.
        u32 wrong = 0;
        for (u32 y = 0; y < target.height; y++) {
            for (u32 x = 0; x < target.width; x++) {
                bool isPicture =
                    x >= left && x < left + picture.width && y >= top && y < top + picture.height;
                wrong += in.virAddr[0][y * in.stride[0] + x] != (isPicture ? 50 : 0xFF);
                // x runs over U and V bytes alike, since a chroma row is as long as a luma row.
                // White is luma 0xFF with chroma 0x80.
                wrong += in.virAddr[1][y / 2 * in.stride[1] + x] != (isPicture ? 60 : 0x80);
            }
        }
        EXPECT_EQ(wrong, 0U);
    }
    // Each size is 2 beyond 1920 x 1080 on one side, and both steps must refuse it.
    for (auto [width, height] : {Size{1922, 1080}, Size{1920, 1082}}) {
        EXPECT_EQ(imageScaleNV12Pre(&in, &out, width, height), -1);
        EXPECT_EQ(imageScaleNV12Padding(&out, &in, width, height), -1);
    }
    board::failNext("hd_gfx_scale");
    EXPECT_EQ(imageJpegScaleProc(&in, &out), -1);
}
