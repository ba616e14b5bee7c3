// What the 2D-code graph of the neural engine takes and gives; the ID-card reader has it. The graph
// framework: neural.h.
#pragma once

#include <cstddef>

#include "dsp/types.h"

constexpr u32 SOC_GRAPH_CODE = 1; // of QRN_MODEL_CODE
constexpr u32 SOC_NODE_CODE = 199;

struct DFR_IDR_MODEL_CFG {
    u32 word0; // 1
    u32 word4; // 1
    u32 word8; // 64
    u32 width; // 4000
    u32 height;
    u32 word20; // 2
    u32 workSize;
    void *work;         // until the graph stands
    char paths[5][256]; // detection, a further model, location, recognition 1 and 2
};
static_assert(sizeof(DFR_IDR_MODEL_CFG) == 1312);

struct SOC_CODE_REQUEST {
    u32 reserved0;
    u32 frameNumber;
    u32 reserved8[2];
    float scale[2]; // 1
    u32 word24;     // 0x40
    u32 reserved28;
    void *user; // the caller's own
    u32 sameFrameNumber;
    u32 reserved40[106];
    u32 word464; // 1
    u32 reserved468[3];
    u32 width;
    u32 height;
    u32 lineStride;
    u32 reserved492[4];
    u32 lineCount; // the height again
    u32 reserved512[4];
    const u8 *luma;
    u32 reserved532[21];
};
static_assert(sizeof(SOC_CODE_REQUEST) == 616);
static_assert(offsetof(SOC_CODE_REQUEST, user) == 32);
static_assert(offsetof(SOC_CODE_REQUEST, word464) == 464);
static_assert(offsetof(SOC_CODE_REQUEST, width) == 480);
static_assert(offsetof(SOC_CODE_REQUEST, lineCount) == 508);
static_assert(offsetof(SOC_CODE_REQUEST, luma) == 528);

enum SOC_CODE_DATA : u32 {
    SOC_DATA_CODE_REGIONS = 0x10000020, // SOC_CODE_REGIONS
    SOC_DATA_CODES = 0x10000021,        // SOC_CODES
};

constexpr u32 SOC_CODES_MAX = 10;

struct SOC_CODE_REGIONS {
    u32 reserved0;
    u32 count;
    u32 reserved8[10];
    struct {
        i32 x; // centre
        i32 y;
        u32 reserved8;
        i32 corners[8];
        u32 reserved44[4];
        float confidence;
        float angles[2];
        u32 reserved72[32];
    } regions[SOC_CODES_MAX];
};
static_assert(sizeof(SOC_CODE_REGIONS) == 48 + 200 * SOC_CODES_MAX);
static_assert(offsetof(SOC_CODE_REGIONS, regions[0].confidence) == 108);

constexpr u32 SOC_CODE_TEXT_MAX = 4096;

struct SOC_CODES {
    u32 count;
    u32 reserved4[9];
    struct {
        i32 angle;
        u32 length;
        u32 reserved8;
        u32 type;
        i32 corners[8];
        u32 reserved48[35];
        char text[SOC_CODE_TEXT_MAX]; // without an end mark
    } codes[SOC_CODES_MAX];
};
static_assert(sizeof(SOC_CODES) == 40 + 4284 * SOC_CODES_MAX);
static_assert(offsetof(SOC_CODES, codes[0].text) == 228);
