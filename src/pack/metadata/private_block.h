// The private blocks that carry analysis results through RTP and program streams. Numbers in their
// texts are little-endian, as the SoC's.
#pragma once

#include <cstddef>

#include "dsp/types.h"

enum PRIV_BLOCK_TYPE : u32 {
    PRIV_BLOCK_IVS = 3, // a metadata stream with the faces' places
    PRIV_BLOCK_POS = 7, // texts and where to draw them
};

constexpr u32 PRIV_INFO_SIZE = 8;
constexpr u32 PRIV_HEAD_SIZE = 4 + PRIV_INFO_SIZE;
constexpr u32 PRIV_IVS_MAX = 4096;

constexpr u32 POS_LINES = 4; // for each face

struct POS_HEADER {
    u8 mark[4]; // "TEXT"
    u16 fields[4];
    u16 textNum;
    u16 reserved14[7];
    u16 fields28[2];
    u32 width; // of the picture
    u32 height;
    u32 length;   // of header and texts
    u32 checkSum; // of the mark as a number and all other fields
};
static_assert(sizeof(POS_HEADER) == 48 && offsetof(POS_HEADER, width) == 32);

struct POS_TEXT {
    u32 x; // thousandths of the picture's width
    u32 y;
    u16 size; // of this record
    u16 reserved10[9];
    u32 checkSum; // of the three numbers
    char text[32];
};
static_assert(sizeof(POS_TEXT) == 64 && offsetof(POS_TEXT, checkSum) == 28);
