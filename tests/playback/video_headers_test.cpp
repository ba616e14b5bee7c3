// Headers as the standards lay them out, written here bit by bit.
#include <gtest/gtest.h>

#include <bit>
#include <memory>

#include "playback/convert/video_headers.h"
#include "tests/support/packer.h"

namespace {

// Collects a bit string for the header builders below. bits() and golomb() append to it and return
// the writer, so that calls chain in the order of the syntax; unit() turns the result into bytes
// and leaves the writer as it was.
class BitWriter {
public:
    BitWriter &bits(u32 count, u32 value)
    {
        // The highest of the `count` bits goes first, and each byte fills from its top bit:
        // bits(3, 0b101) on an empty writer gives 0xA0. `count` may be at most 32, as a shift by
        // 32 or more is undefined for a u32.
        for (u32 i = count; i-- > 0; used_++) {
            if (used_ % 8 == 0)
                bytes_.push_back(0);
            bytes_.back() |= (value >> i & 1) << (7 - used_ % 8);
        }
        return *this;
    }
    BitWriter &golomb(std::initializer_list<u32> values)
    {
        // An Exp-Golomb code is value + 1 in binary behind one zero fewer than it has digits.
        // Written as one number of 2n - 1 bits, the zeros come by themselves: 3 becomes 4, which
        // has three digits, so five bits hold 00100. Values up to 65534 stay within the 32 bits of
        // one call.
        for (u32 value : values)
            bits(2 * std::bit_width(value + 1) - 1, value + 1);
        return *this;
    }
    /** With emulation-prevention bytes. */
    Bytes unit(Bytes header) const
    {
        // The count begins at 0 behind `header`, which is right as long as the header does not end
        // in a zero byte. The header itself is not escaped, so it may hold a start code.
        u32 zeros = 0;
        for (u8 byte : bytes_) {
            // Two zeros and a byte of 3 or less would look like a start code or an escape: 0 0 1
            // is written as 0 0 3 1. The count starts again after the 3, so a longer run of zeros
            // gets one after every second zero.
            if (zeros == 2 && byte <= 3) {
                header.push_back(3);
                zeros = 0;
            }
            zeros = byte ? 0 : zeros + 1;
            header.push_back(byte);
        }
        return header;
    }

private:
    Bytes bytes_;
    size_t used_ = 0;
};

struct AvcCase {
    u32 profile = 77;
    u32 reservedBits = 0;
    // In units of 16 lines: 68 make 1088. When interlaced they count for one field, so 17 make 17
    // * 16 * 2 = 544.
    u32 rows = 68;
    bool isInterlaced = false;
    // The header has 60000 units a second and a frame lasts two ticks: 60000 / (2 * 1001) is about
    // 29.97 frames a second.
    u32 ticks = 1001;
};

Bytes avcSps(const AvcCase &test)
{
    BitWriter out;
    out.bits(8, test.profile).bits(6, 0).bits(2, test.reservedBits).bits(8, 40).golomb({0});
    // Profiles from 100 on carry the chroma format and bit depths here. Without them a reader
    // would take the fields that follow for something else.
    if (test.profile >= 100)
        out.golomb({1, 0, 0}).bits(2, 0);
    out.golomb({0, 0, 4, 3}).bits(1, 0).golomb({119, test.rows - 1}).bits(1, !test.isInterlaced);
    if (test.isInterlaced)
        out.bits(1, 0);
    // The second of the two flags announces cropping. Its last value, 4, counts pairs of lines in
    // a progressive 4:2:0 picture, so 8 lines are cut off at the bottom.
    out.bits(2, 3).golomb({0, 0, 0, 4});
    out.bits(5, 0b10000).bits(1, 1).bits(32, test.ticks).bits(32, 60000).bits(3, 4);
    return out.unit({0, 0, 0, 1, 0x67});
}

TEST(VideoHeaders, H264)
{
    SEEK_VIDEO_INFO info = {};
    const Bytes plain = avcSps({});
    EXPECT_EQ(seekVideoInfoAvc(plain.data(), plain.size(), &info), 1U);
    EXPECT_EQ(info.width, 1920);
    EXPECT_EQ(info.height, 1088);
    EXPECT_EQ(info.cropBottom, 8);
    EXPECT_EQ(info.refFrames, 3);
    EXPECT_NEAR(info.frameRate, 29.97, 0.01);

    // Takes the branches the first case leaves out: a high profile, field coding and a tick of 0,
    // for which 25 frames a second are expected. `info` still holds the values of the first call,
    // so the checks also show that they are replaced.
    const Bytes fields = avcSps({.profile = 244, .rows = 17, .isInterlaced = true, .ticks = 0});
    SEEK_VIDEO_INFO_EX more = {};
    EXPECT_EQ(seekVideoInfoAvc(fields.data(), fields.size(), &info), 1U);
    EXPECT_EQ(zor_seek_video_info_avc(fields.data(), fields.size(), &more), 1U);
    EXPECT_EQ(info.height, 544);
    EXPECT_EQ(info.isInterlaced, 1);
    EXPECT_EQ(info.frameRate, 25);
    EXPECT_EQ(more.height, 544U);
    EXPECT_EQ(more.frameRate, 25);

    // The two functions differ here: with a reserved bit set the first one refuses the header, and
    // the other accepts it.
    const Bytes reserved = avcSps({.reservedBits = 1});
    EXPECT_EQ(seekVideoInfoAvc(reserved.data(), reserved.size(), &info), 0U);
    EXPECT_EQ(zor_seek_video_info_avc(reserved.data(), reserved.size(), &more), 1U);
}

Bytes hevcSps()
{
    BitWriter out;
    out.bits(4, 0).bits(3, 1).bits(1, 1);
    out.bits(32, 0x01600000).bits(32, 0).bits(32, 93); // profile and level
    // One sublayer beside the highest: its two flags say that it has a level but no profile, and
    // padding fills the 16 bits.
    out.bits(16, 0x4000).bits(8, 93);                  // the second layer's level
    out.golomb({0, 1, 1920, 1080}).bits(1, 1).golomb({0, 0, 0, 4}).golomb({0, 0, 4});
    // The block sizes begin with 0 and 3: the smallest is 2^(3 + 0), the largest 2^(3 + 0 + 3),
    // which is the 6 that the test expects.
    out.bits(1, 0).golomb({4, 2, 0}).golomb({0, 3, 0, 3, 0, 0}).bits(4, 0);
    out.golomb({2}).golomb({2, 0}).golomb({0}).bits(1, 1).golomb({0}).bits(1, 1);
    // This set is predicted: shifted by -1, the distances -1 and -2 of the first become -2 and -3,
    // and the shift itself adds -1. That takes three flags, one more than the first set has
    // pictures.
    out.bits(1, 1).bits(1, 1).golomb({0}).bits(3, 7); // from the set before it: three pictures
    out.bits(8, 0x40);
    return out.unit({0x42, 1});
}

TEST(VideoHeaders, H265)
{
    Bytes sps = hevcSps();
    // The size function works on the bytes in place, so a copy is needed to see that it changed
    // them.
    const Bytes before = sps;
    u32 width = 0;
    u32 height = 0;
    EXPECT_EQ(OPENHEVC_GetPicSizeFromSPS(sps.data(), sps.size(), &width, &height), 0);
    EXPECT_EQ(width, 1920U);
    EXPECT_EQ(height, 1080U);
    EXPECT_NE(sps, before) << "the test has no emulation-prevention bytes";

    OPENHEVC_DETAIL detail = {};
    OPENHEVC_INFO info = {0, 0, &detail};
    // Skips the two bytes of the NAL header. The reader gets the bytes as the call above left
    // them, so this has to come after it.
    dsp::ByteReader in(std::span<const u8>(sps).subspan(2));
    EXPECT_EQ(OPENHEVC_interpret_sps(&in, &info), 0);
    EXPECT_EQ(info.width, 1920U);
    EXPECT_EQ(detail.cropBottom, 8U);
    EXPECT_EQ(detail.log2BlockSize, 6U);
    EXPECT_EQ(detail.refPictures, 4U);

    struct {
        // Byte 0 holds the NAL type above its lowest bit: 0x26 is type 19, an IDR picture. The
        // third byte begins with the flag for a picture's first slice, which 0x50 lacks. In 9 the
        // upper five bits give layer 1.
        Bytes slice;
        i32 expected;
    } slices[] = {{{0, 1, 0xE0, 0}, -2},     // nothing refers to it
                  {{0x26, 1, 0xAC, 0}, 2},   // key frame
                  {{2, 1, 0xD0, 0}, 1},      // another
                  {{2, 1, 0x50, 0}, -2},     // not its first slice
                  {{0x26, 9, 0xAC, 0}, -2}}; // of another layer
    for (auto &[slice, expected] : slices)
        EXPECT_EQ(OPENHEVC_GetFrameTypeFromSlice(slice.data(), slice.size()), expected);
}

TEST(VideoHeaders, Mpeg4AndJpeg)
{
    // 4096 still fits in the 13 bits of the width but is refused. The rate and height are filled
    // in all the same.
    for (u32 width : {640U, 4096U}) {
        BitWriter out;
        out.bits(9, 1).bits(1, 0).bits(4, 1).bits(1, 0).bits(2, 0).bits(1, 1).bits(16, 30000);
        // The increment takes 15 bits because that is what numbers below the resolution of 30000
        // need. 30000 / 1001 is about 29.97, and the test expects exactly 30.
        out.bits(1, 1).bits(1, 1).bits(15, 1001).bits(1, 1).bits(13, width).bits(1, 1);
        out.bits(13, 480).bits(8, 0x80);
        const Bytes vol = out.unit({});
        SEEK_VIDEO_INFO_EX info = {};
        EXPECT_EQ(zor_seek_video_info_m4v(vol.data(), vol.size(), &info), width == 640);
        EXPECT_EQ(info.frameRate, 30);
        EXPECT_EQ(info.height, 480U);
    }

    // A segment of 4 bytes has to be skipped before the frame header, whose height is 0x02D0 = 720
    // and width 0x0500 = 1280. All of that is present, yet 17 bytes are too few for the function;
    // with zeros up to 200 it succeeds.
    Bytes picture = {0xFF, 0xD8, 0xFF, 0xE0, 0, 4, 1, 2, 0xFF, 0xC0, 0, 17, 8, 2, 0xD0, 5, 0};
    u16 size[2] = {};
    EXPECT_EQ(JPEGDEC_Get_Image_Size(picture.data(), picture.size(), size), -1);
    picture.resize(200);
    EXPECT_EQ(JPEGDEC_Get_Image_Size(picture.data(), picture.size(), size), 0);
    EXPECT_EQ(size[0], 1280);
    EXPECT_EQ(size[1], 720);
}

TEST(VideoHeaders, CutAndDamagedOnesStayWithinTheirData)
{
    // A fixed seed repeats the same damage in each run.
    std::minstd_rand random(3);
    for (const Bytes &whole : {avcSps({}), avcSps({.profile = 100}), hevcSps()})
        for (size_t length = 1; length <= whole.size(); length++)
            for (u32 round = 0; round < 20; round++) {
                // The allocation is exactly as long as the data, so that a memory checker can
                // notice a read behind the end. No result is checked here.
                const auto data = std::make_unique<u8[]>(length);
                std::copy_n(whole.begin(), length, data.get());
                // Round 0 tests the mere cut; the other 19 also flip one bit.
                if (round)
                    data[random() % length] ^= 1 << random() % 8;
                SEEK_VIDEO_INFO info = {};
                SEEK_VIDEO_INFO_EX more = {};
                OPENHEVC_DETAIL detail = {};
                OPENHEVC_INFO hevc = {0, 0, &detail};
                u16 size[2];
                u32 side;
                seekVideoInfoAvc(data.get(), length, &info);
                seekVideoInfoM4v(data.get(), length, &info);
                zor_seek_video_info_avc(data.get(), length, &more);
                zor_seek_video_info_m4v(data.get(), length, &more);
                JPEGDEC_Get_Image_Size(data.get(), length, size);
                dsp::ByteReader in({data.get(), length});
                OPENHEVC_interpret_sps(&in, &hevc);
                OPENHEVC_GetPicSizeFromPPS(data.get(), length, &hevc);
                OPENHEVC_GetFrameTypeFromSlice(data.get(), length);
                // Comes last because it may change the data in place, and the calls above should
                // see them as prepared.
                OPENHEVC_GetPicSizeFromSPS(data.get(), length, &side, &side);
            }
}

} // namespace
