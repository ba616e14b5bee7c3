// The decoder unit as its callers and the processing device behind it see it.
#include <gtest/gtest.h>

#include "board/binding.h"
#include "board/blocks.h"
#include "board/control.h"
#include "board/decoded.h"
#include "board/picture.h"
#include "board/start.h"
#include "board/video_decoder.h"
#include "tests/support/picture_files.h"

namespace {

constexpr u32 input = 0x23000100, output = 0x23000001, processingInput = 0x24000100;
constexpr u32 blockBytes = 64 * 1024;

test::Bytes greyPicture(u8 luma)
{
    return test::makeJpeg({64, 32, {0x22, 0x11, 0x11}}, [=](u32, u32) {
        return std::vector<u8>{luma, 128, 128};
    });
}

class VideoDecoder : public testing::Test {
protected:
    void SetUp() override
    {
        hd_videodec_init();
        ASSERT_EQ(hd_videodec_open(input, output, &path), 0);
        ASSERT_EQ(hd_videodec_start(path), 0);
        block = hd_common_mem_get_block(1, blockBytes, 0);
    }

    i32 push(const test::Bytes &coded, u64 timeUs = 0)
    {
        u32 phyAddr = hd_common_mem_blk2pa(block);
        std::copy(coded.begin(), coded.end(), board::memoryAt(phyAddr, coded.size()));
        SOC_BITSTREAM stream = {};
        stream.phyAddr = phyAddr;
        stream.size = coded.size();
        stream.timeUs = timeUs;
        SOC_VIDEO_FRAME out = {};
        out.block = hd_common_mem_get_block(1, blockBytes, 0);
        i32 result = hd_videodec_push_in_buf(path, &stream, &out);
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
    EXPECT_EQ(hd_common_mem_release_block(frame.block), 0);

    EXPECT_EQ(hd_videodec_pull_out_buf(path, &frame, 0), -15);
    EXPECT_NE(push({0xFF, 0xD8, 0xFF, 0xD9}), 0);
    ASSERT_EQ(push(greyPicture(90)), 0);
    EXPECT_EQ(hd_videodec_stop(path), 0); // lets go of what nobody pulled
    EXPECT_EQ(board::memoryUse(), before);
}

TEST_F(VideoDecoder, KeepsTheNewestFourForTheDeviceBehind)
{
    ASSERT_EQ(board::bindOutput(output, processingInput), 0);
    board::MemoryUse before = board::memoryUse();
    for (u8 luma : {10, 20, 30, 40, 50})
        ASSERT_EQ(push(greyPicture(luma)), 0);

    SOC_VIDEO_FRAME none = {};
    EXPECT_EQ(hd_videodec_pull_out_buf(path, &none, 0), -15);
    u64 last = 0;
    std::vector<u32> seen;
    while (auto frame = board::nextDecoded(0, last)) {
        last = frame->frameCount;
        seen.push_back(lumaOf(*frame));
        board::dropBlock(frame->block);
    }
    EXPECT_EQ(seen, (std::vector<u32>{20, 30, 40, 50}));
    hd_videodec_stop(path);
    EXPECT_EQ(board::nextDecoded(0, 0), std::nullopt);
    EXPECT_EQ(board::memoryUse(), before);
}
