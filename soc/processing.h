// The SoC's video-processing unit. Each device has one input, outputs 0 to 4, and extended outputs
// 5 to 9, which take the picture of output 0.
#pragma once

#include <cstddef>

#include "dsp/types.h"
#include "soc/memory.h"

constexpr u32 SOC_PROCESSING_OUTPUTS = 10;
constexpr u32 SOC_PROCESSING_EXTENDED = 5; // the first extended output

/** Records of hd_videoproc_set and hd_videoproc_get. */
enum SOC_PROCESSING_PARAM : u32 {
    HD_VIDEOPROC_PARAM_DEV_CONFIG = 3,       // control path: SOC_PROCESSING_CONFIG
    HD_VIDEOPROC_PARAM_CTRL = 4,             // control path: SOC_PROCESSING_CTRL
    SOC_PROCESSING_INPUT_PARAM = 5,          // any path, for the device: SOC_PROCESSING_INPUT
    SOC_PROCESSING_INPUT_CROP_PARAM = 7,     // any path, for the device: SOC_PROCESSING_CROP
    SOC_PROCESSING_PATH_CROP_PARAM = 8,      // outputs 0 to 4, before scaling
    SOC_PROCESSING_OUTPUT_PARAM = 9,         // outputs 0 to 4: SOC_PROCESSING_OUTPUT
    SOC_PROCESSING_OUTPUT_CROP_PARAM = 11,   // outputs 0 to 4, after scaling
    SOC_PROCESSING_EXTENDED_PARAM = 13,      // extended outputs: SOC_PROCESSING_OUTPUT up to depth
    SOC_PROCESSING_EXTENDED_CROP_PARAM = 14, // extended outputs, before scaling
    SOC_PROCESSING_BUFFERS_PARAM = 24,       // any path: SOC_PROCESSING_BUFFERS
};

constexpr u32 SOC_EVERY_PICTURE = 1 << 16 | 1; // ratio a << 16 | b: a of every b pictures

struct SOC_PROCESSING_INPUT {
    u32 function = 0;
    u32 width = 0;
    u32 height = 0;
    u32 pixelFormat = 0;
    u32 direction = 0; // mirrored only
    u32 ratio = 0;
};
static_assert(sizeof(SOC_PROCESSING_INPUT) == 24);

constexpr u32 SOC_PROCESSING_SHDR = 0x40000;

struct SOC_PROCESSING_CTRL {
    u32 function;
    u32 noiseReference; // output that the noise reduction compares with
};
static_assert(sizeof(SOC_PROCESSING_CTRL) == 8);

struct SOC_PROCESSING_CONFIG {
    u32 pipe;
    u32 ispIndex;
    SOC_PROCESSING_CTRL ctrl;
    SOC_PROCESSING_INPUT input; // with the largest size
};
static_assert(sizeof(SOC_PROCESSING_CONFIG) == 40);

struct SOC_PROCESSING_CROP {
    u32 mode = 0; // 0 off
    u32 referenceWidth = 0;
    u32 referenceHeight = 0;
    u32 x = 0;
    u32 y = 0;
    u32 width = 0;
    u32 height = 0;
};
static_assert(sizeof(SOC_PROCESSING_CROP) == 28);

struct SOC_PROCESSING_OUTPUT {
    u32 source = 0; // of an extended output the path whose pictures it takes, else 0
    u32 width = 0;  // after the turn; 0 x 0: not scaled, and only for a bound unit
    u32 height = 0;
    u32 pixelFormat = 0;
    u32 direction = 0;
    u32 ratio = 0;
    u32 depth = 0; // 0: nothing can be pulled
    u32 window[4] = {};
    u32 background[2] = {};
};
static_assert(sizeof(SOC_PROCESSING_OUTPUT) == 52);
constexpr u32 SOC_PROCESSING_EXTENDED_SIZE = offsetof(SOC_PROCESSING_OUTPUT, window);

struct SOC_PROCESSING_BUFFERS {
    u32 ddr;
    u32 reserved[3];
};
static_assert(sizeof(SOC_PROCESSING_BUFFERS) == 16);

constexpr u32 SOC_PROCESSING_ALIGNMENT = 4; // item of vendor_videoproc_set

constexpr i32 SOC_PROCESSING_IS_OPEN = -25;
constexpr i32 SOC_PROCESSING_NOT_STARTED = -26;
// A pull has waited in vain.
constexpr i32 SOC_PROCESSING_NO_PICTURE = -56;
constexpr i32 SOC_PROCESSING_NO_DECODED_PICTURE = -15; // on a device behind a decoder

extern "C" {
i32 hd_videoproc_open(u32 in, u32 out, u32 *path);
i32 hd_videoproc_set(u32 path, u32 parameter, const void *record);
i32 hd_videoproc_get(u32 path, u32 parameter, void *record);
i32 hd_videoproc_start(u32 path);
i32 hd_videoproc_stop(u32 path);
i32 hd_videoproc_bind(u32 from, u32 to);
i32 hd_videoproc_unbind(u32 from);
i32 hd_videoproc_pull_out_buf(u32 path, SOC_VIDEO_FRAME *frame, i32 milliseconds);
i32 hd_videoproc_release_out_buf(u32 path, const SOC_VIDEO_FRAME *frame);
i32 hd_videoproc_push_in_buf(u32 path, const SOC_VIDEO_FRAME *in, SOC_VIDEO_FRAME *out,
                             i32 milliseconds);
i32 vendor_videoproc_set(u32 path, u32 item, const u32 *value);
}
