// A stream's parameters as the records of the SoC's encoder.
#pragma once

#include "board/soc/video_encoder.h"
#include "capture/capt_geometry.h"
#include "encode/venc_prm.h"

namespace dsp {

/** H.264 or H.265, not single pictures. */
bool isFilm(u32 videoType);

SOC_ENCODER_CONFIG encoderConfig(u32 videoType, const VIDEO_MATRIX_INFO &source);

/** `dataMode` is the channel's VENC_DATA_MODE, `rotation` the cameras', or 0 to leave it out. */
SOC_ENCODER_INPUT encoderInput(const VENC_CHN_PRM &prm, u32 dataMode, u32 rotation);

SOC_ENCODER_CODEC encoderCodec(const VENC_CHN_PRM &prm);
SOC_ENCODER_RATE encoderRate(const VENC_CHN_PRM &prm);

} // namespace dsp
