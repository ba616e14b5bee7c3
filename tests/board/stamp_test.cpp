// Stamps of the simulated encoder, found again in decoded pictures.
#include <gtest/gtest.h>

#include "board/memory/blocks.h"
#include "board/memory/picture.h"
#include "soc/start.h"
#include "soc/video_encoder.h"
#include "tests/support/stream_reader.h"

namespace {

// The stamps reach the encoder through the input they share: those opened on inputId are expected
// in the picture, while the one on otherInputId must leave it untouched.
constexpr u32 inputId = 0x22000100, outputId = 0x22000001, otherInputId = 0x22000200;
constexpr u32 width = 96, height = 64;
// ARGB4444 keeps alpha in the top four bits, so white and black are opaque with 15 of 15. The hole
// has 7 of 15 and the test expects the grey picture unchanged under it, although its colour bits
// are white.
constexpr u16 white = 0xFFFF, black = 0xF000, hole = 0x7FFF;

u32 openStamp(u32 input, u32 id)
{
    u32 path = 0;
    EXPECT_EQ(hd_videoenc_open(input, id, &path), 0);
    return path;
}

i32 place(u32 path, u32 x, u32 y)
{
    SOC_STAMP_PLACE record = {0, 255, x, y, {}, 0, 0};
    return hd_videoenc_set(path, SOC_STAMP_PLACE_PARAM, &record);
}

// The pixels belong to this call and are gone soon after it, yet the stamp shows in pictures coded
// later. The encoder therefore has to take its own copy during the set.
i32 paint(u32 path, std::vector<u16> pixels, u32 stampWidth, u32 stampHeight)
{
    SOC_STAMP_PICTURE record = {SOC_FORMAT_ARGB4444, stampWidth, stampHeight, pixels.data(), {}};
    return hd_videoenc_set(path, SOC_STAMP_PICTURE_PARAM, &record);
}

/** One grey picture through an encoder path. */
std::vector<u8> code(u32 path)
{
    SOC_VIDEO_FRAME frame = {};
    auto picture = board::makeFrame(frame, {width, height, 0, 0});
    std::fill_n(picture->planes[0].data, picture->planes[0].stride * height, 100);
    // NV12 has half as many chroma lines as luma lines, and 128 in both chroma values means no
    // colour.
    std::fill_n(picture->planes[1].data, picture->planes[1].stride * height / 2, 128);
    EXPECT_EQ(hd_videoenc_push_in_buf(path, &frame, nullptr, 0), 0);
    // The test's hold on the block ends here, whether or not the push was taken.
    board::dropBlock(frame.block);
    SOC_ENCODED coded = {};
    // An empty result makes the size check in expectPicture fail before a pixel is read.
    if (hd_videoenc_pull_out_buf(path, &coded, 1000) != 0)
        return {};
    const auto &[phyAddr, size] = coded.units[0];
    const u8 *data = board::memoryAt(phyAddr, size);
    // The packet copies the coded bytes, because their memory goes back to the encoder with the
    // release that follows.
    std::vector<test::StreamPacket> packets = {{true, 0, 0, {data, data + size}}};
    EXPECT_EQ(hd_videoenc_release_out_buf(path, &coded), 0);
    return test::streamReader().decode(packets, VIDEO_ENC_TYPE_MJPEG).at(0).luma;
}

} // namespace

TEST(Stamps, StandInEachCodedPictureUntilTheyStop)
{
    hd_videoenc_init();
    u32 first = openStamp(inputId, 129), second = openStamp(inputId, 176);
    u32 foreign = openStamp(otherInputId, 129);
    std::vector<u16> half(32 * 16, white); // the lower half lets the picture through
    std::fill(half.begin() + 32 * 8, half.end(), hole);
    ASSERT_EQ(paint(first, half, 32, 16), 0);
    ASSERT_EQ(place(first, 8, 16), 0);
    ASSERT_EQ(paint(second, std::vector<u16>(32 * 32, black), 32, 32), 0);
    ASSERT_EQ(place(second, 80, 48), 0); // its larger part is outside
    ASSERT_EQ(paint(foreign, std::vector<u16>(32 * 32, white), 32, 32), 0);
    for (u32 stamp : {first, second, foreign})
        ASSERT_EQ(hd_videoenc_start(stamp), 0);
    // The refused picture must also leave the earlier one in place: the first check below still
    // expects the half-white stamp.
    EXPECT_EQ(paint(first, std::vector<u16>(0x16001), 0x16001, 1), -1) << "too large";

    u32 path = 0; // opened after its stamps
    ASSERT_EQ(hd_videoenc_open(inputId, outputId, &path), 0);
    SOC_ENCODER_CONFIG config = {};
    config.codec = SOC_CODEC_JPEG;
    config.maxBitRate = 0x800000;
    config.bufferMs = 100;
    ASSERT_EQ(hd_videoenc_set(path, SOC_ENCODER_CONFIG_PARAM, &config), 0);
    SOC_ENCODER_INPUT input = {width, height, SOC_FORMAT_NV12, 0, 0};
    ASSERT_EQ(hd_videoenc_set(path, SOC_ENCODER_INPUT_PARAM, &input), 0);
    SOC_ENCODER_CODEC output = {};
    output.quality = 95;
    ASSERT_EQ(hd_videoenc_set(path, HD_VIDEOENC_PARAM_OUT_ENC_PARAM, &output), 0);
    ASSERT_EQ(hd_videoenc_start(path), 0);

    // An ASSERT leaves only this lambda, not the test. The size check has to come first, as the
    // loop indexes luma without further checks.
    auto expectPicture = [&](u32 inFirst, u32 inSecond) {
        auto luma = code(path);
        ASSERT_EQ(luma.size(), width * height);
        for (u32 y = 0; y < height; y++)
            for (u32 x = 0; x < width; x++) {
                bool isFirst = x >= 8 && x < 40 && y >= 16 && y < 24;
                // At 80, 48 a stamp of 32 x 32 would reach to 112, 80. In a picture of 96 x 64
                // that leaves its upper left 16 x 16 pixels.
                bool isSecond = x >= 80 && y >= 48;
                ASSERT_NEAR(luma[y * width + x],
                            isFirst    ? inFirst
                            : isSecond ? inSecond
                                       : 100,
                            4)
                    << x << ", " << y;
            }
    };
    // White and black arrive as 235 and 16, the ends of the luma range in video.
    expectPicture(235, 16);
    // A stop hides the stamp but keeps its pixels and place, so the start further down shows it
    // again without a new paint.
    EXPECT_EQ(hd_videoenc_stop(first), 0);
    expectPicture(100, 16);
    EXPECT_EQ(hd_videoenc_close(second), 0);
    expectPicture(100, 100);
    EXPECT_EQ(hd_videoenc_start(second), -1);
    EXPECT_EQ(hd_videoenc_start(first), 0);
    expectPicture(235, 100);
    EXPECT_EQ(hd_videoenc_close(path), 0);
}
