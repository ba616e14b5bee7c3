// The face-region enhancement library: brightens a face in an NV12 picture, in place. 1 is success.
#pragma once

#include <cstddef>

#include "dsp/types.h"

struct FBE_ABILITY {
    u32 width; // of the pictures
    u32 height;
};
static_assert(sizeof(FBE_ABILITY) == 8);

struct FBE_MEMORY {
    u32 size; // filled by the library
    u32 reserved4;
    void *address;
};
static_assert(sizeof(FBE_MEMORY) == 12);

enum FBE_KEY : u32 {
    FBE_WHITE_LEVEL = 0x101, // 0 to 10, first 5
    FBE_FILL_LEVEL = 0x102,  // 0 to 10, first 0
};

struct FBE_CONFIG {
    u32 key;
    u32 value;
};
static_assert(sizeof(FBE_CONFIG) == 8);

constexpr i32 FBE_SET_KEY = 1;     // item of ZOR_FBE_SetConfig: FBE_CONFIG
constexpr i32 FBE_GET_VERSION = 2; // item of ZOR_FBE_GetConfig: u32

struct FBE_PICTURE {
    u32 channel; // 0
    void *luma;
    void *chroma;
    u32 width; // the line's length, as pitch
    u32 pitch;
    u32 height;
    u32 lumaPhyAddr;
    u32 chromaPhyAddr;
};
static_assert(sizeof(FBE_PICTURE) == 32);

struct FBE_IN {
    FBE_PICTURE picture;
    NORM_RECT region; // of the picture
    u32 reserved48[28];
    u8 regionCount; // 1
    u8 reserved161[3];
    u32 memoryPhyAddr;
    u32 reserved168[8];
};
static_assert(sizeof(FBE_IN) == 200 && offsetof(FBE_IN, regionCount) == 160);

/** Names the picture of FBE_IN once more. */
struct FBE_OUT {
    FBE_PICTURE picture;
    u32 reserved32[8];
};
static_assert(sizeof(FBE_OUT) == 64);

constexpr u32 FBE_SUCCESS = 1;
constexpr u32 FBE_CANNOT_USE = 0x80000005; // the region is empty or leaves the picture

extern "C" {
u32 ZOR_FBE_GetMemSize(const FBE_ABILITY *ability, FBE_MEMORY *memory);
u32 ZOR_FBE_Create(const FBE_ABILITY *ability, const FBE_MEMORY *memory, void **handle,
                   void *address);
u32 ZOR_FBE_GetConfig(void *handle, i32 item, void *value, i32 size);
u32 ZOR_FBE_SetConfig(void *handle, i32 item, const void *value, i32 size);
u32 ZOR_FBE_Process(void *handle, const FBE_IN *in, i32 inSize, FBE_OUT *out, i32 outSize);
}
