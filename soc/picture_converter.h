// The picture converter library, which turns a PNG into NV12. 0 is success.
#pragma once

#include "dsp/types.h"

struct PICCONV_SOURCE {
    const u8 *data;
    u32 size;
    u32 reserved[2];
};
static_assert(sizeof(PICCONV_SOURCE) == 16);

/** The converted picture stays until the same thread converts again. */
struct PICCONV_RESULT {
    const u8 *data;
    u32 reserved[3];
};
static_assert(sizeof(PICCONV_RESULT) == 16);

struct PICCONV_INFO {
    u32 word0;
    u32 width;
    u32 height;
    u32 reserved[2];
};
static_assert(sizeof(PICCONV_INFO) == 20);

constexpr u32 PICCONV_NV12 = 17;

extern "C" {
void *PICCONV_CreateHandle();
i32 PICCONV_Inspect(void *handle, const PICCONV_SOURCE *source, u32 *format);
i32 PICCONV_ConvertOnePicture(void *handle, u32 format, const PICCONV_SOURCE *source,
                              u32 resultFormat, PICCONV_RESULT *result, PICCONV_INFO *info);
}
