// The SoC's encoder: films and JPEG pictures out of pushed pictures, or of those of the processing
// device that is bound to it. It draws stamps into them.
#pragma once

#include "dsp/types.h"
#include "soc/memory.h"
#include "soc/video_decoder.h"

/** Records of hd_videoenc_set and hd_videoenc_get. */
enum SOC_ENCODER_PARAM : u32 {
    SOC_ENCODER_CONFIG_PARAM = 2,           // SOC_ENCODER_CONFIG
    SOC_ENCODER_BUFFER_PARAM = 3,           // read: SOC_ENCODER_BUFFER
    SOC_ENCODER_INPUT_PARAM = 4,            // SOC_ENCODER_INPUT
    HD_VIDEOENC_PARAM_OUT_ENC_PARAM = 5,    // SOC_ENCODER_CODEC
    HD_VIDEOENC_PARAM_OUT_VUI = 6,          // SOC_ENCODER_VUI
    HD_VIDEOENC_PARAM_OUT_RATE_CONTROL = 8, // SOC_ENCODER_RATE
    SOC_ENCODER_KEY_PARAM = 15,             // u32 1: a key frame comes next; a start follows
    SOC_STAMP_BUFFER_PARAM = 17,            // SOC_STAMP_BUFFER, as the next two of a stamp's path
    SOC_STAMP_PICTURE_PARAM = 18,           // SOC_STAMP_PICTURE, also while it is started
    SOC_STAMP_PLACE_PARAM = 19,             // SOC_STAMP_PLACE
};

struct SOC_ENCODER_CONFIG {
    u32 codec; // SocCodec
    u32 maxWidth;
    u32 maxHeight;
    u32 maxBitRate;
    u32 bufferMs;
    u32 isH265;
    u32 reserved24;
    u32 word28; // 1
    u32 reserved32[2];
};
static_assert(sizeof(SOC_ENCODER_CONFIG) == 40);

/** Where coded frames lie. */
struct SOC_ENCODER_BUFFER {
    u32 phyAddr;
    u32 size;
};
static_assert(sizeof(SOC_ENCODER_BUFFER) == 8);

struct SOC_ENCODER_INPUT {
    u32 width; // before the turn
    u32 height;
    u32 pixelFormat;
    u32 direction;
    u32 ratio; // a << 16 | b: a of every b pictures of a bound source
};
static_assert(sizeof(SOC_ENCODER_INPUT) == 20);

struct SOC_ENCODER_CODEC {
    u32 codec;
    u32 gop;     // of a film: frames from key frame to key frame
    u32 quality; // of a JPEG
    u32 reserved12[4];
    u32 profile;
    u32 level;
    u32 reserved36;
    u32 codecAgain; // of a film
};
static_assert(sizeof(SOC_ENCODER_CODEC) == 44);

struct SOC_ENCODER_VUI {
    u32 first; // 1, as the last
    u32 reserved4[4];
    u32 last;
};
static_assert(sizeof(SOC_ENCODER_VUI) == 24);

constexpr u32 SOC_RATE_CONSTANT = 1;
constexpr u32 SOC_RATE_VARIABLE = 2;

struct SOC_QP_RANGE {
    u8 initial;
    u8 largest;
    u8 smallest;
};

struct SOC_ENCODER_RATE {
    u32 mode;
    u32 bitRate;
    u32 frameRate;
    u32 frameRateDivisor;
    SOC_QP_RANGE keyQp;
    SOC_QP_RANGE otherQp;
    u8 reserved22[2];
    u32 word24; // 4
    u32 reserved28;
};
static_assert(sizeof(SOC_ENCODER_RATE) == 32);

constexpr u32 SOC_ENCODED_UNITS = 17;

/** One coded frame. */
struct SOC_ENCODED {
    u32 codec; // SocCodec
    u32 unitCount;
    struct {
        u32 phyAddr;
        u32 size;
    } units[SOC_ENCODED_UNITS];
};
static_assert(sizeof(SOC_ENCODED) == 144);

/**
 * A stamp is a path of its own, from the encoder's input id to one of these output ids. Started, it
 * shows in every picture that is coded from that input.
 */
constexpr u32 SOC_FIRST_STAMP = 129;
constexpr u32 SOC_STAMP_COUNT = 48;

struct SOC_STAMP_BUFFER {
    u32 type; // 2
    u32 size;
    u32 phyAddr;
};
static_assert(sizeof(SOC_STAMP_BUFFER) == 12);

struct SOC_STAMP_PICTURE {
    u32 pixelFormat; // SOC_FORMAT_ARGB4444
    u32 width;
    u32 height;
    const void *pixels; // without gaps; copied in the call
    u32 reserved16[2];
};
static_assert(sizeof(SOC_STAMP_PICTURE) == 24);

struct SOC_STAMP_PLACE {
    u32 reserved0;
    u32 word4; // 255
    u32 x;     // in the coded picture
    u32 y;
    u32 reserved16[6];
    u32 line; // 0 to 7
    u32 reserved44;
};
static_assert(sizeof(SOC_STAMP_PLACE) == 48);

extern "C" {
i32 hd_videoenc_open(u32 in, u32 out, u32 *path);
i32 hd_videoenc_close(u32 path);
i32 hd_videoenc_set(u32 path, u32 parameter, const void *record);
i32 hd_videoenc_get(u32 path, u32 parameter, void *record);
i32 hd_videoenc_start(u32 path);
i32 hd_videoenc_stop(u32 path);
i32 hd_videoenc_push_in_buf(u32 path, const SOC_VIDEO_FRAME *frame, void *reserved, i32 waitMs);
i32 hd_videoenc_pull_out_buf(u32 path, SOC_ENCODED *stream, i32 waitMs); // -15 after the wait
i32 hd_videoenc_release_out_buf(u32 path, SOC_ENCODED *stream);          // after each pull
}
