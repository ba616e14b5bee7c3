// Codec numbers that host commands, packers and decoders share.
#pragma once

#include "dsp/types.h"

enum VIDEO_ENC_TYPE : u32 {
    VIDEO_ENC_TYPE_H264 = 0,
    VIDEO_ENC_TYPE_MJPEG = 3,
    VIDEO_ENC_TYPE_H265 = 5,
};

enum AUDIO_ENC_TYPE : u32 {
    AUDIO_ENC_TYPE_G711U = 1,
    AUDIO_ENC_TYPE_G711A = 2,
    AUDIO_ENC_TYPE_G722 = 3,
    AUDIO_ENC_TYPE_G726 = 7,
    AUDIO_ENC_TYPE_AAC = 8,
    AUDIO_ENC_TYPE_MP3 = 11, // decoding only
};
