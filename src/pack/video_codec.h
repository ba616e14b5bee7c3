// What distinguishes the video codecs: a row for each. Encoder, packers and playback look up here
// what they need to know of one.
#pragma once

#include "dsp/codec.h"
#include "dsp/types.h"
#include "pack/packer.h"
#include "soc/video_decoder.h"

/** Kinds of coded frames. A key frame begins with its parameter sets. */
enum VENC_FRAME_TYPE : u32 {
    VENC_FRAME_JPEG,
    VENC_FRAME_H264_I,
    VENC_FRAME_H264_P,
    VENC_FRAME_H265_I,
    VENC_FRAME_H265_P,
};

namespace dsp {

/** The header of a codec's NAL units, whose first byte holds their type, and some of the types. */
struct NalFormat {
    u32 headerSize;
    u32 typeShift;
    u32 typeMask;
    u32 fragmentType; // of an RTP packet with a part of a unit
    u32 firstSlice;
    u32 lastSlice;
    u32 firstKeySlice;
    u32 lastKeySlice;

    /** Whether the unit is a picture or a part of one. */
    constexpr bool isSlice(u32 type) const { return type >= firstSlice && type <= lastSlice; }
    /** Whether decoding can begin with such a slice. */
    constexpr bool isKeySlice(u32 type) const
    {
        return type >= firstKeySlice && type <= lastKeySlice;
    }
    constexpr u8 type(u8 first) const { return first >> typeShift & typeMask; }
    constexpr u8 withType(u8 first, u32 type) const
    {
        return static_cast<u8>((first & ~(typeMask << typeShift)) | type << typeShift);
    }
};

/** The first byte of each unit, as the SoC's encoder writes it; 0 for one that a codec lacks. */
struct UnitHeaders {
    u8 vps;
    u8 sps;
    u8 pps;
    u8 keySlice;
    u8 otherSlice;
};

struct VideoCodec {
    VIDEO_ENC_TYPE type;
    PackStreamType streamType;
    SocCodec socCodec;
    const char *fileEnding;
    VENC_FRAME_TYPE keyFrame;
    VENC_FRAME_TYPE otherFrame;
    u32 keyFrameUnits; // parameter sets and picture

    // Films only.
    u32 profile = 0; // what the SoC's encoder is set to
    u32 level = 0;
    UnitHeaders headers = {};
    NalFormat nal = {};

    /** Not single pictures. */
    constexpr bool isFilm() const { return keyFrameUnits > 1; }
};

inline constexpr VideoCodec h264Codec = {
    .type = VIDEO_ENC_TYPE_H264,
    .streamType = PACK_STREAM_H264,
    .socCodec = SOC_CODEC_H264,
    .fileEnding = "h264",
    .keyFrame = VENC_FRAME_H264_I,
    .otherFrame = VENC_FRAME_H264_P,
    .keyFrameUnits = 3,
    .profile = 66, // baseline
    .level = 50,
    .headers = {.vps = 0, .sps = 0x67, .pps = 0x68, .keySlice = 0x65, .otherSlice = 0x41},
    .nal = {.headerSize = 1,
            .typeShift = 0,
            .typeMask = 0x1F,
            .fragmentType = 28,
            .firstSlice = 1,
            .lastSlice = 5,
            .firstKeySlice = 5,
            .lastKeySlice = 5},
};

inline constexpr VideoCodec h265Codec = {
    .type = VIDEO_ENC_TYPE_H265,
    .streamType = PACK_STREAM_H265,
    .socCodec = SOC_CODEC_H265,
    .fileEnding = "h265",
    .keyFrame = VENC_FRAME_H265_I,
    .otherFrame = VENC_FRAME_H265_P,
    .keyFrameUnits = 4,
    .profile = 1, // main
    .level = 30,
    .headers = {.vps = 0x40, .sps = 0x42, .pps = 0x44, .keySlice = 0x26, .otherSlice = 0x02},
    .nal = {.headerSize = 2,
            .typeShift = 1,
            .typeMask = 0x3F,
            .fragmentType = 49,
            .firstSlice = 0,
            .lastSlice = 31,
            .firstKeySlice = 16, // encoders choose between several kinds
            .lastKeySlice = 21},
};

inline constexpr VideoCodec mjpegCodec = {
    .type = VIDEO_ENC_TYPE_MJPEG,
    .streamType = PACK_STREAM_MJPEG,
    .socCodec = SOC_CODEC_JPEG,
    .fileEnding = "mjpg",
    .keyFrame = VENC_FRAME_JPEG,
    .otherFrame = VENC_FRAME_JPEG,
    .keyFrameUnits = 1,
};

inline constexpr const VideoCodec *videoCodecs[] = {&h264Codec, &h265Codec, &mjpegCodec};

/** The row of a VIDEO_ENC_TYPE; null for any other number. */
constexpr const VideoCodec *findVideoCodec(u32 type)
{
    for (const VideoCodec *codec : videoCodecs)
        if (codec->type == type)
            return codec;
    return nullptr;
}

} // namespace dsp
