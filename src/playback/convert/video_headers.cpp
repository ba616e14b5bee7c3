// Reads the headers of H.264, MPEG-4 and JPEG pictures as far as playback needs them.
#include "playback/convert/video_headers.h"

#include <cmath>

#include "platform/log.h"

// Takes picture size, cropping, frame rate and picture kind out of coded video, without decoding
// any of it. Both H.264 entries that take a start code copy the unit's beginning into a UnitHead,
// which drops the emulation-prevention bytes, and run the same SPS parser over it, strictly or
// leniently. The MPEG-4 entries share readVol in the same way, and the JPEG one walks from marker
// to marker. Fields have no addresses, so the parsers must read even those they ignore, in stream
// order. Nothing is kept between calls: results go to the caller's struct.
LOG_SOURCE("DSP", "demux");

using namespace dsp;

namespace {

constexpr u32 largestSide = 0xFFFF;

struct AvcSps {
    u32 width = 0;
    u32 height = 0;
    u32 refFrames = 0;
    u32 isInterlaced = 0;
    u32 isCropped = 0;
    u32 cropRight = 0;
    u32 cropBottom = 0;
    float frameRate = 0;
};

// Only moves the reader past the list; the factors aren't kept. Each is coded as a difference from
// the one before, modulo 256, starting at 8: a first difference of -8 gives 0 and ends the list
// after a single code.
void AVCDEC_decode_scaling_list(ByteReader &in, u32 size)
{
    i32 last = 8;
    for (u32 i = 0; i < size; i++) {
        const i32 next = (last + in.signedGolomb()) & 0xFF;
        if (!next)
            return; // the last value holds for the rest
        last = next;
    }
}

void AVCDEC_decode_scaling_mtx(ByteReader &in, u32 listCount)
{
    // The first six lists are 4x4 matrices with 16 factors, the others 8x8 with 64. A list whose
    // flag is 0 has no codes at all.
    for (u32 list = 0; list < listCount; list++)
        if (in.bits(1))
            AVCDEC_decode_scaling_list(in, list < 6 ? 16 : 64);
}

// Reads the fields that only the high profiles have. The strict reader accepts just 4:2:0 (chroma
// 1) with 8 bits: depths are coded less 8, so anything but 0 means more bits.
bool readHighProfile(ByteReader &in, bool isStrict)
{
    const u32 chroma = in.golomb();
    if (isStrict && chroma != 1)
        return false;
    if (chroma == 3)
        in.bits(1);
    const u32 lumaDepth = in.golomb();
    const u32 chromaDepth = in.golomb();
    const u32 isLossless = in.bits(1);
    if (isStrict && (lumaDepth || chromaDepth || isLossless))
        return false;
    if (in.bits(1))
        AVCDEC_decode_scaling_mtx(in, chroma == 3 ? 12 : 8);
    return true;
}

float video_info_H264_get_vui_parameters(ByteReader &in)
{
    // The value 255 announces an explicit ratio, two numbers of 16 bits. The flag must be tested
    // first, since without it there is no byte to read.
    if (in.bits(1) && in.byte() == 255) // aspect ratio
        in.word();
    if (in.bits(1)) // overscan
        in.bits(1);
    if (in.bits(1)) { // video signal
        in.bits(4);
        if (in.bits(1))
            in.bits(24);
    }
    if (in.bits(1)) { // chroma location
        in.golomb();
        in.golomb();
    }
    if (!in.bits(1))
        return 0;
    const u32 ticks = in.word();
    const u32 scale = in.word();
    // The scale counts fields, two to a frame: scale 50 with ticks 1 gives 50 / 2 = 25. Ticks of 0
    // would divide by zero, so 25 stands in.
    return ticks ? static_cast<float>(scale / (2.0 * ticks)) : 25.0F;
}

/** Behind the NAL header. The strict reader takes only what the decoder can show. */
bool video_info_H264_InterpretSPS_x(ByteReader &in, bool isStrict, AvcSps &sps)
{
    const u32 profile = in.byte();
    const bool isHigh = profile == 100 || profile == 110 || profile == 122 || profile == 244 ||
                        profile == 44 || (profile == 144 && !isStrict);
    if (isStrict && !isHigh && profile != 66 && profile != 77 && profile != 88) {
        LOG_ERROR("AVCDEC_interpret_sps failed: unsupported profile_idc.");
        return false;
    }
    in.bits(6);
    // The two bits stand left of && so that the lenient reader consumes them too; otherwise all
    // later fields would shift.
    if (in.bits(2) && isStrict)
        return false;
    in.byte();
    in.golomb();
    if (isHigh && !readHighProfile(in, isStrict))
        return false;

    in.golomb();
    const u32 orderType = in.golomb();
    if (orderType == 0) {
        in.golomb();
    } else if (orderType == 1) {
        in.bits(1);
        in.golomb();
        in.golomb();
        const u32 cycle = in.golomb();
        // The count comes from the stream, so this limit also bounds the loop below.
        if (cycle > (isStrict ? 128 : 16))
            return false;
        for (u32 i = 0; i < cycle; i++)
            in.golomb();
    } else if (orderType != 2) {
        if (isStrict)
            LOG_ERROR("AVCDEC_interpret_sps failed: invalid  poc type.");
        return false;
    }

    sps.refFrames = in.golomb();
    in.bits(1);
    // 64 bits keep the sum and the products below from wrapping before they are compared. A coded
    // 119 gives 120 macroblocks, or 1920 pixels.
    const u64 columns = u64{in.golomb()} + 1;
    const u64 rows = u64{in.golomb()} + 1;
    sps.isInterlaced = !in.bits(1);
    // Without the frame-only flag, rows count macroblocks of one field, so the height doubles: 34
    // rows give 34 * 16 * 2 = 1088.
    const u32 fields = sps.isInterlaced ? 2 : 1;
    // The limit of 0xFFFF is what lets seekVideoInfoAvc narrow both sides to u16 without loss.
    if (!in.isWhole() || columns * 16 > largestSide || rows * 16 * fields > largestSide)
        return false;
    sps.width = static_cast<u32>(columns * 16);
    sps.height = static_cast<u32>(rows * 16 * fields);
    if (sps.isInterlaced)
        in.bits(1);
    in.bits(1);
    sps.isCropped = in.bits(1);
    if (sps.isCropped) {
        in.golomb();
        // Cropping counts chroma samples, which in 4:2:0 are two pixels apart, and twice that in
        // height for fields. A coded 4 at the bottom of a progressive picture crops 8 rows, from
        // 1088 to 1080. The left and top values are read just to get past them.
        sps.cropRight = in.golomb() * 2;
        in.golomb();
        sps.cropBottom = in.golomb() * 2 * fields;
    }
    if (in.bits(1))
        sps.frameRate = video_info_H264_get_vui_parameters(in);
    return true;
}

/** The beginning of a unit without its emulation-prevention bytes; the caller's bytes stay. */
class UnitHead {
public:
    // Takes at most 512 bytes, so a long unit is cut here.
    UnitHead(const u8 *data, u32 length) : length_(std::min<u32>(length, sizeof(bytes_)))
    {
        std::copy_n(data, length_, bytes_);
        // The length shrinks with the removal, so the reader never sees the filler at the end.
        length_ -= zor_H264_ebsp_to_rbsp(bytes_, length_);
    }
    // The reader works on this object's bytes, so the UnitHead has to outlive it.
    ByteReader reader() const { return ByteReader({bytes_, length_}); }

private:
    u8 bytes_[512];
    u32 length_;
};

// Four bytes of start code and one of NAL header.
constexpr u32 startCodeAndHeader = 5;

struct Vol {
    u32 width = 0;
    u32 height = 0;
    u32 lowDelay = 1;
    u32 isInterlaced = 0;
    u32 resolution = 0;
    u32 increment = 0;

    bool hasGoodSize() const
    {
        return width >= 32 && width <= 2048 && height >= 32 && height <= 2048;
    }
};

/** False when the header ends early or describes no picture. */
bool readVol(ByteReader in, Vol &vol)
{
    // The reader is a copy, so the caller's own doesn't move.
    in.bits(9);
    u32 version = 1;
    if (in.bits(1)) {
        version = in.bits(4);
        in.bits(3);
    }
    if (in.bits(4) == 15) // aspect ratio
        in.half();
    if (in.bits(1)) {
        in.bits(2);
        vol.lowDelay = in.bits(1);
        if (in.bits(1)) { // buffer sizes
            in.word();
            in.word();
            in.bits(15);
            if (!in.isWhole())
                return false;
        }
    }
    const u32 shape = in.bits(2);
    if (shape == 3 && version != 1)
        in.bits(4);
    in.bits(1);
    vol.resolution = in.half();
    in.bits(1);
    // The increment takes as many bits as the largest value below the resolution: 30000 gives
    // bit_width(29999) = 15. Resolutions up to 2 take one bit, which also keeps 0 - 1 from
    // wrapping.
    if (in.bits(1))
        vol.increment = in.bits(vol.resolution > 2 ? std::bit_width(vol.resolution - 1) : 1);
    if (shape == 2)
        return false;
    // Only rectangular layers (shape 0) carry a size here. For shapes 1 and 3 it stays 0, and
    // hasGoodSize then refuses it.
    if (shape == 0) {
        in.bits(1);
        vol.width = in.bits(13);
        in.bits(1);
        vol.height = in.bits(13);
        in.bits(1);
        vol.isInterlaced = in.bits(1);
    }
    return true;
}

/** The next marker, or 0 when none begins before the end. */
u32 JPEGDEC_Next_Marker(ByteReader &in)
{
    while (in.isWhole() && in.byte() != 0xFF) {
    }
    u32 marker = 0xFF;
    // Any number of 0xFF bytes may precede a marker as filling. A 0 behind them is returned as it
    // is, and ends the caller's loop like a missing marker.
    while (in.isWhole() && marker == 0xFF)
        marker = in.byte();
    return in.isWhole() ? marker : 0;
}

/** Passes over a segment, whose length counts itself. */
bool JPEGDEC_Skip_Variable(ByteReader &in)
{
    const u32 length = in.half();
    // A length below 2 can't even cover its own field, and the subtraction would wrap to a huge
    // skip.
    if (length < 2)
        return false;
    in.skip(length - 2);
    return true;
}

} // namespace

u32 zor_H264_ebsp_to_rbsp(u8 *data, u32 length)
{
    u32 kept = 0;
    u32 zeros = 0;
    for (u32 i = 0; i < length; i++) {
        const u8 value = data[i];
        // Exactly two zeros must precede the 3: 00 00 03 01 becomes 00 00 01, and the freed last
        // place is filled with 01. The count restarts after a removal, so the next zeros are
        // counted afresh.
        if (zeros == 2 && value == 3) {
            zeros = 0;
            continue;
        }
        zeros = value ? 0 : zeros + 1;
        data[kept++] = value;
    }
    const u32 removed = length - kept;
    // This test also keeps an empty buffer from being read at length - 1.
    if (removed)
        std::fill_n(data + kept, removed, data[length - 1]);
    return removed;
}

u32 seekVideoInfoAvc(const u8 *data, u32 length, SEEK_VIDEO_INFO *info)
{
    if (!data || !info || length <= startCodeAndHeader)
        return 0;
    // These two are set even if the header is then refused; the other fields change only on
    // success.
    info->frameRate = 0;
    info->lowDelay = 1;
    const UnitHead head(data + startCodeAndHeader, length - startCodeAndHeader);
    ByteReader in = head.reader();
    AvcSps sps;
    if (!video_info_H264_InterpretSPS_x(in, true, sps))
        return 0;
    *info = {.width = static_cast<u16>(sps.width),
             .height = static_cast<u16>(sps.height),
             .cropRight = static_cast<u16>(sps.cropRight),
             .cropBottom = static_cast<u16>(sps.cropBottom),
             .isCropped = static_cast<u8>(sps.isCropped),
             .isInterlaced = static_cast<u8>(sps.isInterlaced),
             .refFrames = static_cast<u8>(sps.refFrames),
             .lowDelay = 1,
             .frameRate = sps.frameRate};
    return 1;
}

void zor_H264_init_bitstream_x(ByteReader *reader, const u8 *data, u32 length)
{
    *reader = ByteReader({data, length});
}

u32 zor_H264_InterpretSPS_x(ByteReader *reader, SEEK_VIDEO_INFO_EX *info)
{
    AvcSps sps;
    if (!video_info_H264_InterpretSPS_x(*reader, false, sps))
        return 0;
    // Reached only after a successful parse, so a refused header leaves the struct alone. lowDelay
    // isn't touched here: zor_seek_video_info_avc presets it.
    info->width = sps.width;
    info->height = sps.height;
    info->isInterlaced = sps.isInterlaced;
    if (sps.frameRate > 0)
        info->frameRate = sps.frameRate;
    return 1;
}

u32 zor_seek_video_info_avc(const u8 *data, u32 length, SEEK_VIDEO_INFO_EX *info)
{
    if (!data || !info || length <= startCodeAndHeader)
        return 0;
    *info = {};
    info->lowDelay = 1;
    const UnitHead head(data + startCodeAndHeader, length - startCodeAndHeader);
    ByteReader in = head.reader();
    return zor_H264_InterpretSPS_x(&in, info);
}

u32 zor_seek_video_info_m4v(const u8 *data, u32 length, SEEK_VIDEO_INFO_EX *info)
{
    if (!data || !info)
        return 0;
    info->isInterlaced = 0;
    Vol vol;
    if (length < 4 || !readVol(ByteReader({data, length}), vol))
        return 0;
    info->lowDelay = vol.lowDelay;
    // Adding 0.9 before rounding down lifts broadcast rates to whole ones: 30000 / 1001 = 29.97
    // becomes 30, while 25 stays 25. Without an increment the caller's rate remains.
    if (vol.increment)
        info->frameRate = std::floor(static_cast<float>(vol.resolution) / vol.increment + 0.9F);
    if (vol.width || vol.height) {
        info->width = vol.width;
        info->height = vol.height;
    }
    return vol.hasGoodSize();
}

u32 seekVideoInfoM4v(const u8 *data, u32 length, SEEK_VIDEO_INFO *info)
{
    if (!data || !info)
        return 0;
    info->isInterlaced = 0;
    if (length < 12)
        return 0;
    for (u32 i = 0; i + 4 < length; i++) {
        if (data[i] || data[i + 1] || data[i + 2] != 1)
            continue;
        // 0xB6 starts a picture. One that comes before any layer header ends the search.
        if (data[i + 3] == 0xB6)
            return 0;
        // Start codes 0x20 to 0x2F belong to video object layers; others, such as 0xB0, are passed
        // over.
        if (data[i + 3] < 0x20 || data[i + 3] > 0x2F)
            continue;
        Vol vol;
        if (length - i - 4 < 9 || !readVol(ByteReader({data + i + 4, length - i - 4}), vol))
            return 0;
        info->lowDelay = static_cast<u8>(vol.lowDelay);
        info->frameRate = vol.resolution == 1 ? 0 : static_cast<float>(vol.resolution);
        info->width = static_cast<u16>(vol.width);
        info->height = static_cast<u16>(vol.height);
        info->isInterlaced = static_cast<u8>(vol.isInterlaced);
        return vol.hasGoodSize();
    }
    return 0;
}

u32 checkFrameHeadAvc(const u8 *data, u32 length)
{
    // The signed comparison also refuses lengths of 2^31 and more.
    if (!data || static_cast<i32>(length) < 5 || ByteReader({data, length}).word() != 1)
        return FRAME_HEAD_NONE;
    switch (data[4] & 0x1F) {
    case 1:
        // These two bits tell whether other pictures refer to this one: 0x41 gives P, 0x01 gives
        // B.
        return data[4] & 0x60 ? FRAME_HEAD_P : FRAME_HEAD_B;
    case 5:
        return FRAME_HEAD_I;
    case 7:
        return FRAME_HEAD_SEQUENCE;
    case 9:
        return FRAME_HEAD_DELIMITER;
    default:
        return FRAME_HEAD_OTHER;
    }
}

u32 zor_check_frame_head_avc(const u8 *data, u32 length)
{
    return checkFrameHeadAvc(data, length);
}

u32 checkFrameHeadM4v(const u8 *data, u32 length)
{
    if (!data || static_cast<i32>(length) < 5 || ByteReader({data, length}).bits(24) != 1)
        return FRAME_HEAD_NONE;
    constexpr u32 kinds[] = {FRAME_HEAD_I, FRAME_HEAD_P, FRAME_HEAD_B, FRAME_HEAD_OTHER};
    // The top two bits of the byte behind the start code are the coding type: 0x56 has 01 there,
    // thus P.
    if (data[3] == 0xB6)
        return kinds[data[4] >> 6];
    return data[3] == 0xB0 ? FRAME_HEAD_SEQUENCE : FRAME_HEAD_OTHER;
}

u32 zor_check_frame_head_m4v(const u8 *data, u32 length)
{
    return checkFrameHeadM4v(data, length);
}

u32 get_h264_slice_type_avc(const u8 *data, u32 length)
{
    ByteReader in({data, length});
    in.golomb();
    switch (in.golomb()) {
    case 1:
    case 6:
        return 0;
    case 2:
    case 7:
        return 3;
    default:
        return 1;
    }
}

i32 JPEGDEC_Get_Image_Size(const u8 *data, u32 length, u16 size[2])
{
    constexpr u32 leastRest = 128; // of a picture behind its header
    if (!data || !size || length <= leastRest)
        return -1;
    // Holding back the last 128 bytes means that a marker found here has at least that many behind
    // it, so the frame reader below stays within the data.
    ByteReader in({data, length - leastRest});
    while (const u32 marker = JPEGDEC_Next_Marker(in)) {
        if (marker == 0xD8)
            continue;
        if (marker == 0xC0 || marker == 0xC1) {
            ByteReader frame({in.rest().data(), leastRest});
            // Passes the segment's length (2 bytes) and sample precision (1). Height comes before
            // width in the stream, but size has the width first.
            frame.skip(3);
            size[1] = static_cast<u16>(frame.half());
            size[0] = static_cast<u16>(frame.half());
            return 0;
        }
        if (marker != 1 && marker != 0xFE && (marker < 0xC2 || marker > 0xDD) &&
            (marker < 0xE0 || marker > 0xEF))
            return -1;
        if (!JPEGDEC_Skip_Variable(in))
            return -1;
    }
    return -1;
}
