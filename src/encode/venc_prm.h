// The parameters of one encoded stream, as every layer of the encoder passes them on.
#pragma once

#include "dsp/codec.h"
#include "dsp/types.h"

constexpr u32 VENC_DEV_MAX = 3; // cameras with streams

struct VENC_CHN_PRM {
    u32 width;
    u32 height;
    u32 reserved8[8];
    u32 quality; // of MJPEG pictures, up to 100
    u32 fps;
    u32 gop; // frames from key frame to key frame
    u32 profile;
    u32 standard; // 0 PAL, 1 NTSC
    u32 bpsType;  // 0 variable, else constant bit rate
    u32 bps;
    u32 videoType; // VIDEO_ENC_TYPE
};
static_assert(sizeof(VENC_CHN_PRM) == 72);
