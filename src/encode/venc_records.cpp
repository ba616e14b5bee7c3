// The values that the SoC's encoder is set to.
#include "encode/venc_records.h"

#include <utility>

#include "encode/venc_hal.h"
#include "picture/jdec_drv.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/init_para.h"

// Translates a stream's parameters into the records that the SoC's encoder is opened and set with.
// Each function fills one zeroed record from its arguments and the board's capabilities, and
// leaves the setting to its caller. Input size and direction both hang on encoderTurns, so they
// can't disagree.
LOG_SOURCE("DSP", "venc_hal");

namespace dsp {
namespace {

constexpr u32 bufferMs = 3000;

} // namespace

// The result counts quarter turns. An odd rotation passes the mount test: 1 answers 1 and 3
// answers 3. If the board always encodes turned, rotations 0 and 2 answer 1 as well.
u32 encoderTurns(const VideoCodec &codec, u32 dataMode, u32 rotation)
{
    bool isTurned = dataMode == VENC_MODE_BIND && codec.isFilm() && !bindsCapture() &&
                    (encodesTurned() || (encodesTurnedIfMountedSo() && rotation & 1));
    return !isTurned ? 0 : rotation == 3 ? 3 : 1;
}

SOC_ENCODER_CONFIG encoderConfig(const VideoCodec &codec, const VIDEO_MATRIX_INFO &source)
{
    SOC_ENCODER_CONFIG config = {};
    config.codec = codec.socCodec;
    config.maxWidth = source.captWidth;
    config.maxHeight = source.captHeight;
    config.maxBitRate = streamsSmallJpegs() ? 0x200000 : 0x800000;
    // Film replaces both limits set above, which then hold for still pictures only.
    if (codec.isFilm()) {
        config.maxHeight = hasUsbCamera() ? USB_CAMERA_HEIGHT : source.captHeight;
        config.maxBitRate = hasSmallPictures() ? 0x400000 : 0x800000;
    }
    config.bufferMs = bufferMs;
    config.isH265 = codec.socCodec == SOC_CODEC_H265;
    config.word28 = 1;
    return config;
}

SOC_ENCODER_INPUT encoderInput(const VideoCodec &codec, const VENC_CHN_PRM &prm, u32 dataMode,
                               u32 rotation)
{
    SOC_ENCODER_INPUT input = {};
    input.width = prm.width;
    input.height = prm.height;
    input.pixelFormat = SOC_FORMAT_NV12;
    // Two rates in one word, the stream's above the camera's: 25 of 30 frames give 0x19001E. Each
    // must fit into 16 bits.
    input.ratio = prm.fps << 16 | cameraFrameRate();
    if (u32 turns = encoderTurns(codec, dataMode, rotation)) {
        // A turned stream of 720x1280 is thus set up with 1280x720.
        std::swap(input.width, input.height);
        input.direction = turns == 3 ? SOC_TURN_270 : SOC_TURN_90;
        LOG_WARN("video_in_param dir: %d, dim.w: %d, dim.h: %d", input.direction, input.width,
                 input.height);
    }
    return input;
}

SOC_ENCODER_CODEC encoderCodec(const VideoCodec &codec, const VENC_CHN_PRM &prm)
{
    SOC_ENCODER_CODEC output = {};
    output.codec = codec.socCodec;
    if (!codec.isFilm()) {
        output.quality = prm.quality;
        return output;
    }
    output.codecAgain = output.codec;
    output.gop = prm.gop;
    output.profile = codec.profile;
    output.level = codec.level;
    return output;
}

SOC_ENCODER_RATE encoderRate(const VENC_CHN_PRM &prm)
{
    SOC_ENCODER_RATE rate = {};
    // Any bpsType other than 0 means constant.
    rate.mode = prm.bpsType ? SOC_RATE_CONSTANT : SOC_RATE_VARIABLE;
    rate.bitRate = prm.bps;
    rate.frameRate = prm.fps;
    rate.frameRateDivisor = 1;
    rate.keyQp = rate.otherQp = {.initial = 26, .largest = 45, .smallest = 10};
    rate.word24 = 4;
    return rate;
}

} // namespace dsp
