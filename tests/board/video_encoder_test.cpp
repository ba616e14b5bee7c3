// The simulated encoder: what it makes of pushed and bound pictures, read back by an ordinary
// decoder.
#include "board/memory/control.h"
#include "soc/video_encoder.h"

#include <gtest/gtest.h>

#include "board/memory/blocks.h"
#include "board/memory/picture.h"
#include "soc/processing.h"
#include "soc/start.h"
#include "tests/support/stream_reader.h"

namespace {

constexpr u32 inputId = 0x22000100, outputId = 0x22000001;
constexpr u32 wait = 1000;

/** A flat picture with a bright left half. */
class HalfPicture {
public:
    explicit HalfPicture(u8 luma)
    {
        auto picture = board::makeFrame(frame, {128, 64, 0, 0});
        for (u32 y = 0; y < 64; y++)
            std::fill_n(std::fill_n(picture->planes[0].line(y), 64, 200), 64, luma);
        // The chroma plane has 32 lines of 64 interleaved pairs, all at the colourless 128.
        for (u32 y = 0; y < 32; y++)
            std::fill_n(picture->planes[1].line(y), 128, 128);
    }
    // The block goes with the object, so a picture that still waits in the encoder after push must
    // be held by the encoder itself.
    ~HalfPicture() { board::dropBlock(frame.block); }
    SOC_VIDEO_FRAME frame = {};
};

// The sizes add up to the length of bytes, which lets a test find where a unit begins.
struct CodedFrame {
    std::vector<u32> unitSizes;
    std::vector<u8> bytes;
};

// Tests call open themselves, as codec and key frame distance differ between them. TearDown closes
// the path even after a failed assertion, and ignores the answer because some tests have closed it
// already.
class VideoEncoder : public testing::Test {
protected:
    void open(u32 codec, u32 gop = 100)
    {
        codec_ = codec;
        hd_videoenc_init();
        // Counted after the init and before the open, so that a close has to give back everything
        // the path took.
        before = board::memoryUse();
        ASSERT_EQ(hd_videoenc_open(inputId, outputId, &path), 0);
        SOC_ENCODER_CONFIG config = {};
        config.codec = codec;
        config.maxBitRate = 0x800000;
        config.bufferMs = 100;
        ASSERT_EQ(hd_videoenc_set(path, SOC_ENCODER_CONFIG_PARAM, &config), 0);
        setInput({128, 64, SOC_FORMAT_NV12, 0, 0});
        SOC_ENCODER_CODEC parameters = {};
        parameters.codec = codec;
        parameters.gop = gop;
        parameters.quality = codec == SOC_CODEC_JPEG ? 90 : 0;
        ASSERT_EQ(hd_videoenc_set(path, HD_VIDEOENC_PARAM_OUT_ENC_PARAM, &parameters), 0);
        SOC_ENCODER_RATE rate = {SOC_RATE_CONSTANT, 0x100000, 25, 1, {26, 45, 10},
                                 {26, 45, 10},      {},       4,  0};
        ASSERT_EQ(hd_videoenc_set(path, HD_VIDEOENC_PARAM_OUT_RATE_CONTROL, &rate), 0);
        // The start comes last, when configuration, input, codec parameters and rate are all in
        // place.
        ASSERT_EQ(hd_videoenc_start(path), 0);
    }

    void setInput(SOC_ENCODER_INPUT input)
    {
        EXPECT_EQ(hd_videoenc_set(path, SOC_ENCODER_INPUT_PARAM, &input), 0);
    }

    i32 push(u8 luma)
    {
        HalfPicture picture(luma);
        return hd_videoenc_push_in_buf(path, &picture.frame, nullptr, 0);
    }

    // Takes one coded frame, copies its units one behind the other and gives it back. If none
    // arrives within the wait, the zeroed record has no units and the result is empty, with the
    // failure noted.
    CodedFrame pull()
    {
        SOC_ENCODED coded = {};
        EXPECT_EQ(hd_videoenc_pull_out_buf(path, &coded, wait), 0);
        EXPECT_EQ(coded.codec, codec_);
        CodedFrame frame;
        for (u32 i = 0; i < coded.unitCount; i++) {
            const auto &[phyAddr, size] = coded.units[i];
            const u8 *data = board::memoryAt(phyAddr, size);
            frame.unitSizes.push_back(size);
            frame.bytes.insert(frame.bytes.end(), data, data + size);
        }
        // The bytes must be copied before this call, and the call must come before the next pull,
        // since one frame at a time is lent out.
        EXPECT_EQ(hd_videoenc_release_out_buf(path, &coded), 0);
        return frame;
    }

    void TearDown() override { hd_videoenc_close(path); }

    u32 path = 0;
    board::MemoryUse before = {};

private:
    u32 codec_ = 0;
};

// Decodes all frames in one go, because frames between key frames build on those before them.
std::vector<test::DecodedPicture> decode(const std::vector<CodedFrame> &frames, VIDEO_ENC_TYPE type)
{
    std::vector<test::StreamPacket> packets;
    for (const CodedFrame &frame : frames)
        packets.push_back({true, 0, 0, frame.bytes});
    return test::streamReader().decode(packets, type);
}

} // namespace

TEST_F(VideoEncoder, CodesFilmsWithTheirKeyFrames)
{
    // A key frame brings its parameter sets along: two for H.264 and three for H.265, each as a
    // unit before the slice. Other frames are one unit.
    const struct {
        u32 codec;
        VIDEO_ENC_TYPE type;
        u32 keyUnits;
        u8 keySlice;
    } cases[] = {
        {SOC_CODEC_H264, VIDEO_ENC_TYPE_H264, 3, 0x65},
        {SOC_CODEC_H265, VIDEO_ENC_TYPE_H265, 4, 0x26},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.type);
        open(each.codec, 3);
        std::vector<CodedFrame> frames;
        std::vector<u32> units;
        for (u32 i = 0; i < 8; i++) {
            // Asks for a key frame out of turn, and the start on the running path must succeed as
            // well.
            if (u32 request = 1; i == 5) {
                EXPECT_EQ(hd_videoenc_set(path, SOC_ENCODER_KEY_PARAM, &request), 0);
                EXPECT_EQ(hd_videoenc_start(path), 0);
            }
            ASSERT_EQ(push(20 + 10 * i), 0);
            frames.push_back(pull());
            units.push_back(frames.back().unitSizes.size());
        }
        u32 key = each.keyUnits;
        // With a distance of 3, frames 0 and 3 are key frames and frame 5 is the requested one.
        // The count begins again there: frame 6 would have been the next in turn but is an
        // ordinary one.
        EXPECT_EQ(units, (std::vector<u32>{key, 1, 1, key, 1, key, 1, 1}));
        const CodedFrame &first = frames[0];
        // The slice is the last unit, so it begins its own size before the end. Checked are the
        // four bytes of its start code and the first byte behind them.
        size_t slice = first.bytes.size() - first.unitSizes.back();
        EXPECT_EQ(std::vector(first.bytes.begin() + slice, first.bytes.begin() + slice + 5),
                  (std::vector<u8>{0, 0, 0, 1, each.keySlice}));

        auto pictures = decode(frames, each.type);
        ASSERT_EQ(pictures.size(), frames.size());
        for (u32 i = 0; i < pictures.size(); i++) {
            // On the first line, column 32 lies in the bright half and column 96 in the other,
            // whose luma goes from 20 to 90 over the eight frames.
            EXPECT_NEAR(pictures[i].luma[32], 200, 3);
            EXPECT_NEAR(pictures[i].luma[96], 20 + 10 * i, 3);
        }
        // Closed here and not left to TearDown, as the next case opens a path of its own and takes
        // a new memory count.
        EXPECT_EQ(hd_videoenc_close(path), 0);
        EXPECT_EQ(board::memoryUse(), before);
    }
}

TEST_F(VideoEncoder, TakesNewSizesAndDirectionsWithTheNextPicture)
{
    open(SOC_CODEC_H264);
    push(50);
    std::vector<CodedFrame> frames = {pull()};
    push(50); // waits in the old size
    // The quarter turn makes 256 x 128 come out as 128 x 256. The new setting holds from the next
    // coded picture on, and that includes the one pushed before it.
    setInput({256, 128, SOC_FORMAT_NV12, SOC_TURN_90, 0});
    push(50);
    frames.push_back(pull());
    frames.push_back(pull());
    // The new size needs new parameter sets, hence a key frame of three units, and the frame after
    // it is an ordinary one again.
    EXPECT_EQ(frames[1].unitSizes.size(), 3U);
    EXPECT_EQ(frames[2].unitSizes.size(), 1U);
    auto pictures = decode(frames, VIDEO_ENC_TYPE_H264);
    ASSERT_EQ(pictures.size(), 3U);
    for (u32 i : {1, 2}) {
        EXPECT_EQ(pictures[i].width, 128U);
        EXPECT_EQ(pictures[i].height, 256U);
        EXPECT_NEAR(pictures[i].luma[128 * 64 + 64], 200, 3); // the left half is on top
        EXPECT_NEAR(pictures[i].luma[128 * 192 + 64], 50, 3);
    }
}

TEST_F(VideoEncoder, LendsOneFrameAndKeepsFourPictures)
{
    open(SOC_CODEC_JPEG);
    SOC_ENCODED coded = {}, second = {};
    EXPECT_EQ(hd_videoenc_pull_out_buf(path, &coded, 0), -15);
    // All five pushes succeed although four pictures are kept. Unlike the decoder, the encoder
    // keeps the oldest: the third one pulled is luma 30.
    for (u8 luma : {10, 20, 30, 40, 50})
        EXPECT_EQ(push(luma), 0);
    // The elements of a braced list are evaluated from left to right, so the frames are in the
    // order of the pulls.
    std::vector<CodedFrame> frames = {pull(), pull(), pull()};
    auto pictures = decode(frames, VIDEO_ENC_TYPE_MJPEG);
    ASSERT_EQ(pictures.size(), 3U);
    EXPECT_NEAR(pictures[2].luma[96], 30, 3);

    ASSERT_EQ(hd_videoenc_pull_out_buf(path, &coded, 0), 0);
    EXPECT_EQ(coded.unitCount, 1U);
    // While a frame is lent out a second pull is refused with -1, which differs from the -15 for
    // an empty queue.
    EXPECT_EQ(hd_videoenc_pull_out_buf(path, &second, 0), -1);
    ASSERT_EQ(hd_videoenc_release_out_buf(path, &coded), 0);
    EXPECT_EQ(hd_videoenc_pull_out_buf(path, &coded, 0), -15); // the fifth was dropped

    push(60);
    // This frame is deliberately not released, so the stop finds one frame lent out and one
    // picture waiting. The memory count at the end shows that both were freed.
    ASSERT_EQ(hd_videoenc_pull_out_buf(path, &coded, 0), 0);
    push(70);
    EXPECT_EQ(hd_videoenc_stop(path), 0); // takes back what is out, drops what waits
    EXPECT_EQ(push(80), -1);
    EXPECT_EQ(hd_videoenc_start(path), 0);
    EXPECT_EQ(hd_videoenc_pull_out_buf(path, &coded, 0), -15);
    EXPECT_EQ(hd_videoenc_close(path), 0);
    EXPECT_EQ(board::memoryUse(), before);
}

TEST_F(VideoEncoder, AsksTheProcessingDeviceThatIsBound)
{
    hd_videoproc_init();
    u32 source = 0;
    ASSERT_EQ(hd_videoproc_open(0x24000100, 0x24000001, &source), 0);
    ASSERT_EQ(hd_videoproc_start(source), 0);
    open(SOC_CODEC_H264);
    // The last field holds 1 in its upper and 2 in its lower half, and with it one of two pictures
    // of the source is coded.
    setInput({128, 64, SOC_FORMAT_NV12, 0, 1 << 16 | 2});
    ASSERT_EQ(hd_videoproc_bind(source, inputId), 0);
    for (u8 luma : {10, 20, 30, 40}) {
        HalfPicture picture(luma);
        ASSERT_EQ(hd_videoproc_push_in_buf(source, &picture.frame, nullptr, 0), 0);
    }
    // Either 10 and 30 or 20 and 40 are coded, so the test checks the step of 20 and not the
    // values themselves.
    auto pictures = decode({pull(), pull()}, VIDEO_ENC_TYPE_H264);
    ASSERT_EQ(pictures.size(), 2U);
    EXPECT_NEAR(pictures[1].luma[96], pictures[0].luma[96] + 20, 3);
}
