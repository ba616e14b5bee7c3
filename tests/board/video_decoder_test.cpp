// The decoder unit as its callers and the processing device behind it see it.
#include <gtest/gtest.h>

#include <algorithm>

#include "board/memory/blocks.h"
#include "board/memory/control.h"
#include "board/memory/picture.h"
#include "board/processing/binding.h"
#include "board/video/decoded.h"
#include "soc/start.h"
#include "soc/video_decoder.h"
#include "tests/support/picture_files.h"

namespace {

constexpr u32 input = 0x23000100, output = 0x23000001, processingInput = 0x24000100;
// A decoded NV12 picture of 64 x 32 takes 64 * 32 * 3 / 2 = 3072 bytes, so a block has ample room.
constexpr u32 blockBytes = 64 * 1024;

test::Bytes greyPicture(u8 luma)
{
    return test::makeJpeg({64, 32, {0x22, 0x11, 0x11}}, [=](u32, u32) {
        return std::vector<u8>{luma, 128, 128};
    });
}

// Each test begins with a started path that is bound to nothing. A test that compares memory takes
// its first count after SetUp, so the input block is in both counts and does not disturb the
// comparison.
class VideoDecoder : public testing::Test {
protected:
    void SetUp() override
    {
        hd_videodec_init();
        ASSERT_EQ(hd_videodec_open(input, output, &path), 0);
        ASSERT_EQ(hd_videodec_start(path), 0);
        block = hd_common_mem_get_block(1, blockBytes, 0);
    }

    // Sends one coded picture and returns the decoder's answer. The coded bytes must fit into
    // blockBytes, as nothing here checks it.
    i32 push(const test::Bytes &coded, u64 timeUs = 0)
    {
        // The same block is overwritten by each push, so the decoder must be done with the coded
        // bytes when the call returns. Otherwise five pushes in a row would all show the last
        // picture.
        u32 phyAddr = hd_common_mem_blk2pa(block);
        std::copy(coded.begin(), coded.end(), board::memoryAt(phyAddr, coded.size()));
        SOC_BITSTREAM stream = {};
        stream.phyAddr = phyAddr;
        stream.size = coded.size();
        stream.timeUs = timeUs;
        SOC_VIDEO_FRAME out = {};
        out.block = hd_common_mem_get_block(1, blockBytes, 0);
        i32 result = hd_videodec_push_in_buf(path, &stream, &out);
        // The caller gives up its output block after success and failure alike. A picture that
        // waits in the decoder therefore lives on the decoder's own hold.
        EXPECT_EQ(hd_videodec_release_out_buf(path, &out), 0);
        return result;
    }

    u32 path = 0;
    u32 block = 0;
};

u8 lumaOf(const SOC_VIDEO_FRAME &frame)
{
    return board::openPicture(frame)->planes[0].line(frame.height - 1)[frame.width - 1];
}

} // namespace

TEST_F(VideoDecoder, GivesPicturesBackOnAFreePath)
{
    board::MemoryUse before = board::memoryUse();
    ASSERT_EQ(push(greyPicture(90), 1234), 0);
    SOC_VIDEO_FRAME frame = {};
    ASSERT_EQ(hd_videodec_pull_out_buf(path, &frame, 0), 0);
    EXPECT_EQ(frame.width, 64U);
    EXPECT_EQ(frame.timeUs, 1234U);
    EXPECT_EQ(lumaOf(frame), 90);
    // A pulled picture is the caller's to release, or the memory count at the end would differ.
    EXPECT_EQ(hd_common_mem_release_block(frame.block), 0);

    // With no wait allowed, -15 is the answer when no picture is there.
    EXPECT_EQ(hd_videodec_pull_out_buf(path, &frame, 0), -15);
    // A JPEG start marker followed at once by the end marker holds no picture. The refusal must
    // not keep the output block, which the final memory count would reveal.
    EXPECT_NE(push({0xFF, 0xD8, 0xFF, 0xD9}), 0);
    ASSERT_EQ(push(greyPicture(90)), 0);
    EXPECT_EQ(hd_videodec_stop(path), 0); // lets go of what nobody pulled
    EXPECT_EQ(board::memoryUse(), before);
}

TEST_F(VideoDecoder, KeepsTheNewestFourForTheDeviceBehind)
{
    ASSERT_EQ(board::bindOutput(board::Unit::Decoder, output, processingInput), 0);
    board::MemoryUse before = board::memoryUse();
    // Room is for four pictures. The fifth push succeeds too and pushes out the oldest, luma 10.
    for (u8 luma : {10, 20, 30, 40, 50})
        ASSERT_EQ(push(greyPicture(luma)), 0);

    SOC_VIDEO_FRAME none = {};
    // Once the output is bound, pictures go to the device behind and a direct pull finds nothing.
    EXPECT_EQ(hd_videodec_pull_out_buf(path, &none, 0), -15);
    u64 last = 0;
    std::vector<u32> seen;
    // Handing back the count of the frame just seen moves the search on to the next one, until
    // nothing newer is left. Each frame comes with a block that the reader must drop.
    while (auto frame = board::nextDecoded(0, last)) {
        last = frame->frameCount;
        seen.push_back(lumaOf(*frame));
        board::dropBlock(frame->block);
    }
    EXPECT_EQ(seen, (std::vector<u32>{20, 30, 40, 50}));
    hd_videodec_stop(path);
    // Asking from count 0 would find pictures again if the stop had not let go of them.
    EXPECT_EQ(board::nextDecoded(0, 0), std::nullopt);
    EXPECT_EQ(board::memoryUse(), before);
}

namespace {

/** Three grey pictures of 64 x 32 with luma 60, 120 and 180. */
struct Film {
    u32 codec;
    test::Bytes parameterSets;
    test::Bytes frames[3];
};

// The frames come without their parameter sets. The test needs this, since its last push of each
// film must fail once the sets are gone.
const Film films[] = {
    {SOC_CODEC_H264,
     {0x00, 0x00, 0x00, 0x01, 0x67, 0x42, 0xC0, 0x0A, 0xDA, 0x11, 0x68,
      0x40, 0x00, 0x00, 0x03, 0x00, 0x40, 0x00, 0x00, 0x0C, 0xA3, 0xC4,
      0x89, 0xA8, 0x00, 0x00, 0x00, 0x01, 0x68, 0xCE, 0x0F, 0xC8},
     {{0x00, 0x00, 0x00, 0x01, 0x65, 0x88, 0x84, 0x3A, 0x26, 0x28,
       0x00, 0x08, 0x96, 0xC9, 0xC9, 0xC9, 0xD7, 0x5D, 0x75, 0xE0},
      {0x00, 0x00, 0x00, 0x01, 0x41, 0x9A, 0x20, 0x22, 0xA2, 0x71, 0x40, 0x00,
       0x40, 0x9F, 0x13, 0xE2, 0x7C, 0x4F, 0x9F, 0xCF, 0xE7, 0xF3, 0xF8},
      {0x00, 0x00, 0x00, 0x01, 0x41, 0x9A, 0x40, 0x22, 0xA2, 0x71, 0x40, 0x00,
       0x46, 0xEB, 0x13, 0xE2, 0x7C, 0x4F, 0x9F, 0xCF, 0xE7, 0xF3, 0xF8}}},
    {SOC_CODEC_H265,
     {0x00, 0x00, 0x00, 0x01, 0x40, 0x01, 0x0C, 0x01, 0xFF, 0xFF, 0x01, 0x60, 0x00, 0x00,
      0x03, 0x00, 0x90, 0x00, 0x00, 0x03, 0x00, 0x00, 0x03, 0x00, 0x1E, 0xBA, 0x02, 0x40,
      0x00, 0x00, 0x00, 0x01, 0x42, 0x01, 0x01, 0x01, 0x60, 0x00, 0x00, 0x03, 0x00, 0x90,
      0x00, 0x00, 0x03, 0x00, 0x00, 0x03, 0x00, 0x1E, 0xA0, 0x20, 0x82, 0x16, 0x5B, 0xA4,
      0xA4, 0xC2, 0xE6, 0x80, 0x80, 0x00, 0x00, 0x03, 0x00, 0x80, 0x00, 0x00, 0x0C, 0x84,
      0x00, 0x00, 0x00, 0x01, 0x44, 0x01, 0xC0, 0x71, 0x81, 0x12},
     {{0x00, 0x00, 0x00, 0x01, 0x28, 0x01, 0xAD, 0xE0, 0xD1, 0x17, 0xFF, 0xB3, 0x72, 0x3F, 0xC0},
      {0x00, 0x00, 0x00, 0x01, 0x02, 0x01, 0xD0, 0x09, 0x78, 0x83, 0x70, 0x92, 0x8B, 0xFF, 0x9D,
       0xC5, 0x53, 0x80},
      {0x00, 0x00, 0x00, 0x01, 0x02, 0x01, 0xD0, 0x11, 0xFE, 0x20, 0xD4, 0x92, 0x8B, 0x97, 0xF3,
       0x03, 0x95, 0x4E}}},
};

} // namespace

TEST_F(VideoDecoder, DecodesFilmsWithTheParameterSetsOfTheStart)
{
    ASSERT_EQ(board::bindOutput(board::Unit::Decoder, output, processingInput), 0);
    // The count runs on across both films and the restarts between them, so pictures after a stop
    // must still count as newer than those before it.
    u64 last = 0;
    for (const Film &film : films) {
        SCOPED_TRACE(film.codec);
        // SetUp or the previous round has left the path running, and codec and parameter sets are
        // set while it is stopped.
        ASSERT_EQ(hd_videodec_stop(path), 0);
        ASSERT_EQ(hd_videodec_set(path, HD_VIDEODEC_PARAM_IN, &film.codec), 0);
        test::Bytes sets = film.parameterSets;
        SOC_PARAMETER_SETS record = {sets.data(), u32(sets.size())};
        ASSERT_EQ(hd_videodec_set(path, HD_VIDEODEC_PARAM_IN_DESC, &record), 0);
        std::ranges::fill(sets, 0); // they lie on the caller's stack
        ASSERT_EQ(hd_videodec_start(path), 0);
        // A second start on a running path succeeds and must not lose the parameter sets, because
        // the pushes below depend on them.
        ASSERT_EQ(hd_videodec_start(path), 0);

        for (u32 i = 0; i < 3; i++) {
            ASSERT_EQ(push(film.frames[i], 1000 + i), 0);
            // Each picture is fetched before the next push, so the limit of four never comes into
            // play. The third one, i = 2, has time 1002 and luma 60 + 60 * 2 = 180.
            auto frame = board::nextDecoded(0, last);
            ASSERT_TRUE(frame);
            last = frame->frameCount;
            EXPECT_EQ(frame->timeUs, 1000 + i);
            EXPECT_NEAR(lumaOf(*frame), 60 + 60 * i, 3);
            board::dropBlock(frame->block);
        }
        // The sets last for one start. After this restart even the film's first frame, which was
        // decoded above, has to be refused.
        hd_videodec_stop(path);
        hd_videodec_start(path);
        EXPECT_NE(push(film.frames[0]), 0) << "without parameter sets";
    }
}
