// The codec of compressed pictures: a face in two kilobytes, for hosts that store or send many.
#pragma once

#include "dsp/types.h"

constexpr i32 SOC_COMPRESSED_FORMAT = 3;
constexpr u32 SOC_COMPRESSED_SIZE = 2048;
// The usual size of a picture.
constexpr u32 SOC_COMPRESSED_WIDTH = 768;
constexpr u32 SOC_COMPRESSED_HEIGHT = 432;

extern "C" {
i32 image_compress(const u8 *nv12, u32 width, u32 height, i32 format, u8 *out, u32 size);
/** Not 0 is success. Width and height are the usual ones before, the picture's own afterwards. */
i32 image_decompress(const u8 *payload, u32 length, u8 *nv12, u32 *width, u32 *height, i32 format);
}
