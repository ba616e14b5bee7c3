// The closed libraries that look at small pictures: motion, scene change, 2D codes. Their callers
// bring all memory.
#pragma once

#include <cstddef>

#include "dsp/analytics.h"
#include "dsp/types.h"

/** A block that the motion or the code library asks for: it fills in size and alignment. */
struct SOC_ANALYSIS_MEMORY {
    void *base; // for the life of the handle; an entry of size 0 needs none
    u32 size;
    u32 alignment;
    u32 reserved[2];
};
static_assert(sizeof(SOC_ANALYSIS_MEMORY) == 20);

constexpr u32 SOC_ANALYSIS_MEMORIES = 2; // entries of a table

// --- Motion; 1 is success ------------------------------------------------------------------------

constexpr i32 MTD_OK = 1;
constexpr u32 MTD_BLOCK = 16; // pixels

struct MTD_SIZE {
    u32 width;
    u32 height;
};

struct MTD_PICTURES {
    u8 *luma;
    u8 *previous;
    u32 stride;
    u8 *mask; // a byte for each block, 0
    u32 reserved16;
    u32 word20; // 10
    u32 reserved24;
    u8 *blocks; // filled by the library, row by row: how much each block has changed
    u32 reserved32[2];
};
static_assert(sizeof(MTD_PICTURES) == 40);

extern "C" {
i32 MTD_GetMemSize(const MTD_SIZE *size, SOC_ANALYSIS_MEMORY table[]);
i32 MTD_Create(const MTD_SIZE *size, SOC_ANALYSIS_MEMORY table[], void **handle);
i32 MTD_Process(void *handle, MTD_PICTURES *pictures);
}

// --- Scene change; 1 is success ------------------------------------------------------------------

constexpr i32 ZORSCD_OK = 1;
constexpr u32 ZORSCD_KEY_COMMAND = 2; // of ZORSCD_SetConfig

enum ZORSCD_KEY : u32 {
    ZORSCD_TAMPER_LEVEL = 2, // SCD_TMPR_SEN_LVL: a higher one notices weaker changes
    ZORSCD_KEY_3,
    ZORSCD_KEY_4,
    ZORSCD_KEY_5,
};

struct ZORSCD_PARAM {
    u16 width;
    u16 height;
    u16 word4; // 12
    u16 reserved6;
    u32 reserved8;
    DATE_TIME time; // never changes
    u8 *planes[3];  // an NV12 picture in one piece lies at the first
};
static_assert(sizeof(ZORSCD_PARAM) == 40);

struct ZORSCD_MEMORY {
    u32 size; // filled by the library
    u32 reserved4;
    u8 *base;
};
static_assert(sizeof(ZORSCD_MEMORY) == 12);

struct ZORSCD_CONFIG {
    u32 key; // ZORSCD_KEY
    u32 value;
};

struct ZORSCD_RESULT {
    u32 isChanged;
    u32 reserved4[3];
};
static_assert(sizeof(ZORSCD_RESULT) == 16);

extern "C" {
i32 ZORSCD_GetMemSize(const ZORSCD_PARAM *param, ZORSCD_MEMORY *memory);
i32 ZORSCD_Create(const ZORSCD_PARAM *param, ZORSCD_MEMORY *memory, void **handle);
i32 ZORSCD_SetConfig(void *handle, u32 command, const ZORSCD_CONFIG *config, u32 size);
i32 ZORSCD_Process(void *handle, const ZORSCD_PARAM *param, u32 reserved2, u32 reserved3,
                   ZORSCD_RESULT *result, u32 size);
}

// --- 2D codes ------------------------------------------------------------------------------------

enum ZORTDCL_ANSWER : i32 { ZORTDCL_OK, ZORTDCL_NO_CODE, ZORTDCL_ERROR };

constexpr u32 ZORTDCL_TEXT_MAX = 256; // with its end mark

struct ZORTDCL_SIZE {
    u32 width; // the largest
    u32 height;
    u32 count; // 1
};

struct ZORTDCL_PICTURE {
    u32 reserved0;
    u32 width;
    u32 height;
    u32 stride;
    u32 reserved16[2];
    const u8 *luma;
    u32 reserved28[4];
};
static_assert(sizeof(ZORTDCL_PICTURE) == 44);

extern "C" {
i32 ZORTDCL_GetMemSize(const ZORTDCL_SIZE *size, SOC_ANALYSIS_MEMORY table[]);
i32 ZORTDCL_Create(const ZORTDCL_SIZE *size, SOC_ANALYSIS_MEMORY table[], void **handle);
/** The result comes with the address of the caller's text buffer, which it keeps. */
i32 ZORTDCL_Process(void *handle, u32 reserved1, const ZORTDCL_PICTURE *picture, u32 pictureSize,
                    CODE_RESULT *result, u32 resultSize, u32 *length);
}
