// Records that the graph framework and the face library exchange with the library's call-outs.
#pragma once

#include <cstddef>

#include "dsp/types.h"

/** What the framework asks of its allocation and release callbacks. */
struct SOC_MEMORY_TABLE {
    u32 space; // 0 or 7
    u32 reserved4;
    u64 size;
};
static_assert(sizeof(SOC_MEMORY_TABLE) == 16);

struct SOC_MEMORY_BUFFER {
    u32 space; // read on release
    u32 reserved4[3];
    void *virAddr; // written on allocation, read on release
    u32 phyAddr;   // written on allocation
};
static_assert(sizeof(SOC_MEMORY_BUFFER) == 24);

/** A picture of the face library. */
struct SOC_FACE_IMAGE {
    u32 format; // SOC_FACE_IMAGE_NV12
    u32 reserved4[3];
    u32 width;
    u32 height;
    u32 reserved24[10];
    u8 *virAddr;
    u32 reserved68[15];
};
static_assert(sizeof(SOC_FACE_IMAGE) == 128);
static_assert(offsetof(SOC_FACE_IMAGE, virAddr) == 64);

constexpr u32 SOC_FACE_IMAGE_NV12 = 102;
