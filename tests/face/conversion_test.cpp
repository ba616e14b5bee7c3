// Pictures that the host wants as JPEGs of another size or kind, by its commands. They are the
// first commands for faces.
#include <gtest/gtest.h>

#include <algorithm>
#include <span>
#include <vector>

#include "board/device/control.h"
#include "dsp/face.h"
#include "picture/jdec_drv.h"
#include "tests/support/picture_files.h"
#include "tests/support/test_host.h"

namespace {

using test::Bytes;

constexpr u8 dark = 40;
constexpr u8 light = 200;

struct Decoded {
    u32 width = 0;
    u32 height = 0;
    Bytes pixels;

    // Outside the picture this gives 0, so a failed decoding shows up as a wrong value and not as
    // a read beyond the pixels.
    u8 at(u32 x, u32 y) const { return x < width && y < height ? pixels[y * width + x] : 0; }
};

Decoded decode(std::span<const u8> jpeg)
{
    // 1088 is 1080 rounded up to a multiple of 16, which leaves room for the largest picture with
    // whole blocks.
    Bytes pixels(1920 * 1088 * 3);
    SAL_FRAME_BUF file = {}, out = {};
    file.virAddr[0] = const_cast<u8 *>(jpeg.data());
    file.bufLen = jpeg.size();
    out.virAddr[0] = pixels.data();
    out.bufLen = pixels.size();
    if (Jdec_drvDecOnePic(&file, &out) != 0)
        return {};
    return {out.width, out.height, pixels};
}

/** Dark on the left, light on the right; sides are multiples of 16 or a little less. */
Bytes halves(u32 width, u32 height, bool isProgressive = false)
{
    // The sampling 0x22, 0x11, 0x11 makes coded blocks of 16 by 16 pixels, and the function is
    // asked once for each of them. At a width of 640, columns 0 to 19 are dark and the rest are
    // light.
    return test::makeJpeg({width, height, {0x22, 0x11, 0x11}, isProgressive}, [=](u32 column, u32) {
        return Bytes{column * 16 < width / 2 ? dark : light, 128, 128};
    });
}

class PictureCommands : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(host.start(), 0); }

    /** Scales into `jpeg`; the record as the library leaves it. */
    i32 scale(const Bytes &file, u32 width, u32 height)
    {
        jpeg.resize(1024 * 1024);
        // The third field, uiSize, goes in as the room for the JPEG and comes back as its length,
        // which scaled() relies on.
        prm = {u32(file.size()), file.data(), u32(jpeg.size()), jpeg.data(), width, height, 0, 0};
        return TestHost::send(HOST_CMD_DFR_JPEG_SCALE, 0, prm);
    }

    Decoded scaled() const { return decode(std::span(jpeg).first(prm.uiSize)); }

    TestHost host{108};
    Bytes jpeg;
    JPG_SCALE_PRM prm = {};
};

} // namespace

TEST_F(PictureCommands, AreScaledWithTheirAspect)
{
    // The expected edges follow from the smaller of the two scales. For 96 x 96 to 1920 x 1080 the
    // picture becomes 1080 wide, so it runs from (1920 - 1080) / 2 = 420 to 1500. For 480 x 640 to
    // 1920 x 32 it is only 24 wide, from 948 to 972.
    struct {
        u32 width, height, toWidth, toHeight;
        u32 left, right; // of the picture on its white ground, in a row through its middle
    } const cases[] = {
        {640, 480, 320, 240, 0, 320},
        {640, 480, 33, 33, 0, 32},
        {320, 320, 640, 320, 160, 480},
        {96, 96, 1920, 1080, 420, 1500}, // these two take two passes
        {1920, 1080, 100, 60, 0, 100},
        {1920, 1080, 1920, 1080, 0, 1920},
        {641, 483, 32, 1080, 0, 32}, // and these, for one side's sake
        {480, 640, 1920, 32, 948, 972},
        {1501, 1000, 76, 1051, 0, 76},
    };
    for (const auto &[width, height, toWidth, toHeight, left, right] : cases) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << " to " << toWidth);
        ASSERT_EQ(scale(halves(width, height), toWidth, toHeight), 0);
        const Decoded result = scaled();
        // Odd sides are rounded down to even ones: 33 becomes 32 and 1051 becomes 1050.
        EXPECT_EQ(prm.codedWidth, toWidth / 2 * 2);
        EXPECT_EQ(prm.codedHeight, toHeight / 2 * 2);
        EXPECT_EQ(result.width, prm.codedWidth);
        EXPECT_EQ(result.height, prm.codedHeight);
        // A quarter from either edge is the middle of the dark or the light half, far from the
        // blurred border. For a picture from 0 to 320 these are columns 80 and 240, with the
        // border at 160.
        const u32 y = result.height / 2, quarter = (right - left) / 4;
        EXPECT_NEAR(result.at(left + quarter, y), dark, 6);
        EXPECT_NEAR(result.at(right - quarter, y), light, 6);
        if (left > 0) {
            EXPECT_GT(result.at(left / 2, y), 245);
        }
    }
}

TEST_F(PictureCommands, AreScaledFromLargeProgressiveFiles)
{
    // A quarter of the size: the border lies at column 240, and the two points below are the
    // middles of the halves.
    ASSERT_EQ(scale(halves(1920, 1072, true), 480, 268), 0);
    EXPECT_NEAR(scaled().at(120, 134), dark, 6);
    EXPECT_NEAR(scaled().at(360, 134), light, 6);
}

TEST_F(PictureCommands, AreNotScaledBeyondTheLimits)
{
    const Bytes file = halves(640, 480);
    // Each pair breaks one limit by a single pixel: 1920 x 1080 is the largest target and 32 the
    // smallest side.
    for (auto [width, height] : {std::pair(1920, 1081), {1921, 1080}, {31, 480}, {640, 31}})
        EXPECT_EQ(scale(file, width, height), -1) << width << " x " << height;
    EXPECT_EQ(scale(halves(30, 30), 640, 480), -1);
    EXPECT_EQ(scale(halves(1936, 64), 640, 480), -1);
    EXPECT_EQ(scale(Bytes(5000, 7), 640, 480), -1) << "no picture";
    EXPECT_EQ(scale({}, 640, 480), -1);

    // 300 bytes can't hold the JPEG. After the failure uiSize must still be the room that was
    // given, and the next command must work as before.
    prm = {u32(file.size()), file.data(), 300, jpeg.data(), 640, 480, 0, 0};
    EXPECT_EQ(TestHost::send(HOST_CMD_DFR_JPEG_SCALE, 0, prm), -1) << "no room";
    EXPECT_EQ(prm.uiSize, 300U);
    EXPECT_EQ(scale(file, 640, 480), 0);
}

TEST_F(PictureCommands, BecomeJpegsBehindTheBmp)
{
    // Rows of 642 pixels don't fill whole words of the encoder.
    for (u32 width : {640, 642}) {
        constexpr u32 height = 480;
        Bytes file = test::makeBmp(width, height, 24, [=](u32 x, u32) {
            return x < width / 2 ? test::Colour{0, 0, 0} : test::Colour{255, 255, 255};
        });
        const u32 length = file.size();
        // The JPEG goes right behind the BMP in the same memory. The file has to grow before its
        // address is taken below, as growing may move it.
        file.resize(length + 300'000);
        BMP_TO_JPEG_PRM prm = {0, u32(file.size()), 0, length, file.data()};
        ASSERT_EQ(TestHost::send(HOST_CMD_DFR_BMP24_TO_JPEG, 0, prm), 0);
        EXPECT_EQ(prm.uiSize, length + prm.uiJpegSize);
        const Decoded result = decode(std::span(file).subspan(length, prm.uiJpegSize));
        EXPECT_EQ(result.width, width);
        EXPECT_EQ(result.height, height);
        // A wrong row length would move the border a little further with each row. The rows near
        // the top, in the middle and near the bottom must therefore all have it within 8 pixels of
        // the centre.
        for (u32 y : {4, 240, 476}) {
            EXPECT_LT(result.at(width / 2 - 8, y), 30) << width << ", row " << y;
            EXPECT_GT(result.at(width / 2 + 8, y), 220) << width << ", row " << y;
        }
    }
}

TEST_F(PictureCommands, AreNotConvertedBeyondTheLimits)
{
    const auto grey = [](u32, u32) { return test::Colour{90, 90, 90}; };
    const auto convert = [](Bytes file, u32 length, u32 size) {
        // Makes room up to the given size but never cuts the file, so that a size below its length
        // can be tried too.
        file.resize(std::max<size_t>(size, file.size()));
        return TestHost::send(HOST_CMD_DFR_BMP24_TO_JPEG, 0,
                              BMP_TO_JPEG_PRM{0, size, 0, length, file.data()});
    };
    const Bytes file = test::makeBmp(64, 64, 24, grey);
    const u32 length = file.size();
    EXPECT_EQ(convert(file, length, length), -1) << "no room at all";
    EXPECT_EQ(convert(file, length, length + 50), -1);
    EXPECT_EQ(convert(file, 0, length + 9000), -1);
    EXPECT_EQ(convert(file, length / 2, length + 9000), -1) << "a part of a picture";
    // A row of 30 pixels has 90 bytes, padded to 92, and 54 bytes of headers come first. The
    // length is thus right, and only the width is too small.
    EXPECT_EQ(convert(test::makeBmp(30, 64, 24, grey), 64 * 92 + 54, length + 9000), -1);
    EXPECT_EQ(convert(halves(1936, 1200), halves(1936, 1200).size(), 2'000'000), -1)
        << "larger than the encoder's frame";
    EXPECT_EQ(convert(file, length, length + 9000), 0);
}
