// A stream's parameters as the records of the SoC's encoder.
#pragma once

#include "capture/capt_geometry.h"
#include "encode/venc_prm.h"
#include "pack/video_codec.h"
#include "soc/video_encoder.h"

namespace dsp {

/**
 * On some boards a camera lies on its side, and bound pictures come as they were captured, unless
 * the processing unit turns them for everybody. The encoder then turns them clockwise: answers how
 * often by 90 degrees.
 */
u32 encoderTurns(const VideoCodec &codec, u32 dataMode, u32 rotation);

SOC_ENCODER_CONFIG encoderConfig(const VideoCodec &codec, const VIDEO_MATRIX_INFO &source);

/** `dataMode` is the channel's VENC_DATA_MODE, `rotation` the cameras', or 0 to leave it out. */
SOC_ENCODER_INPUT encoderInput(const VideoCodec &codec, const VENC_CHN_PRM &prm, u32 dataMode,
                               u32 rotation);

SOC_ENCODER_CODEC encoderCodec(const VideoCodec &codec, const VENC_CHN_PRM &prm);
SOC_ENCODER_RATE encoderRate(const VENC_CHN_PRM &prm);

} // namespace dsp
