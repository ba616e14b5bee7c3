// The decoder unit: JPEG pictures back to the caller, films and USB camera frames to the processing
// device behind. Films come in the order of decoding, and leave in that of showing.
#pragma once

#include "dsp/types.h"
#include "soc/memory.h"

enum SocCodec : u32 { SOC_CODEC_JPEG, SOC_CODEC_H264, SOC_CODEC_H265 };

/** One coded picture. */
struct SOC_BITSTREAM {
    u32 signature; // SOC_STREAM_SIGNATURE
    u32 next;
    u32 codec;
    u32 count;
    u64 reserved;
    u64 timeUs; // becomes the picture's time
    u32 ddrId;
    u32 phyAddr;
    u32 size;
    u32 block;
};
static_assert(sizeof(SOC_BITSTREAM) == 48);

constexpr u32 SOC_STREAM_SIGNATURE = 0x4D545356; // "VSTM"

constexpr u32 HD_VIDEODEC_PARAM_PATH_CONFIG = 2; // SOC_DECODER_CONFIG
constexpr u32 HD_VIDEODEC_PARAM_IN = 4;          // one word, a SocCodec
constexpr u32 HD_VIDEODEC_PARAM_IN_DESC = 5;     // SOC_PARAMETER_SETS

struct SOC_DECODER_CONFIG {
    u32 codec;
    u32 maxWidth;
    u32 maxHeight;
    u32 reserved[5];
};
static_assert(sizeof(SOC_DECODER_CONFIG) == 32);

/** What goes in front of the first frame after the next start; copied in the call. */
struct SOC_PARAMETER_SETS {
    const u8 *data;
    u32 size; // at most 512
};
static_assert(sizeof(SOC_PARAMETER_SETS) == 8);

extern "C" {
i32 hd_videodec_open(u32 in, u32 out, u32 *path);
i32 hd_videodec_close(u32 path);
i32 hd_videodec_set(u32 path, u32 parameter, const void *record);
i32 hd_videodec_start(u32 path);
i32 hd_videodec_stop(u32 path);
i32 hd_videodec_push_in_buf(u32 path, const SOC_BITSTREAM *in, SOC_VIDEO_FRAME *out,
                            i32 waitMs = 0);
/** Follows every push, refused or not, and every successful pull. */
i32 hd_videodec_release_out_buf(u32 path, SOC_VIDEO_FRAME *frame);
i32 hd_videodec_pull_out_buf(u32 path, SOC_VIDEO_FRAME *frame, i32 waitMs); // -15 after the wait
i32 hd_videodec_bind(u32 output, u32 input); // of a processing device
}
