// The software JPEG library. 1 is success. An instance lives in the caller's work memory alone.
#pragma once

#include <cstddef>

#include "dsp/types.h"

struct QJAJPGD_STREAM {
    const u8 *data;
    u32 size;
};
static_assert(sizeof(QJAJPGD_STREAM) == 8);

struct QJAJPGD_IMAGE_INFO {
    u32 progressive;
    u32 components;
    u32 width;
    u32 height;
    u32 sampling; // H0 V0 H1 V1 H2 V2 H3 V3, four bits each from the top
    u32 reserved[9];
    u8 *coefficients[4]; // one area for each component of a progressive picture
    u8 *blockFlags[4];
};
static_assert(sizeof(QJAJPGD_IMAGE_INFO) == 88);
static_assert(offsetof(QJAJPGD_IMAGE_INFO, coefficients) == 56);

constexpr u32 QJAJPGD_SAMPLING_420 = 0x22111100;

struct QJAJPGD_MEM_TAB {
    u32 size;
    u32 reserved[3];
    void *base;
};
static_assert(sizeof(QJAJPGD_MEM_TAB) == 20);

constexpr u32 QJAJPGD_MEM_TAB_COUNT = 3; // the first two are used

struct QJAJPGD_OUTPUT {
    u32 word0;
    u32 format;
    u32 width;
    u32 height;
    u32 pitch[3];
    u32 word28;
    u8 *plane[4];
    u32 word48;
    u32 decodedPercent;
    u32 words56[4];
};
static_assert(sizeof(QJAJPGD_OUTPUT) == 72);
static_assert(offsetof(QJAJPGD_OUTPUT, decodedPercent) == 52);

constexpr u32 QJAJPGD_FORMAT_PLANES = 100; // Y, U and V, each with a plane of its own

constexpr i32 QJAJPGD_OK = 1;
constexpr i32 QJAJPGD_PARTLY = static_cast<i32>(0x80000009);

constexpr i32 QJAJPGD_CONFIG_VERSION = 3;

extern "C" {
i32 QJAJPGD_GetConfig(void *handle, i32 key, u32 *value, i32 size);
i32 QJAJPGD_GetImageInfo(const QJAJPGD_STREAM *stream, QJAJPGD_IMAGE_INFO *info);
i32 QJAJPGD_GetMemSize(const QJAJPGD_IMAGE_INFO *info, QJAJPGD_MEM_TAB table[]);
i32 QJAJPGD_Create(const QJAJPGD_IMAGE_INFO *info, QJAJPGD_MEM_TAB table[], void **handle);
i32 QJAJPGD_Process(void *handle, const QJAJPGD_STREAM *stream, i32 option, QJAJPGD_OUTPUT *out,
                    i32 outSize);
i32 QJAJPGD_FormatConvert(void *handle, const QJAJPGD_OUTPUT *out, u8 *const planes[3]);
}
