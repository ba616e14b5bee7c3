// What the text-recognition graph of the neural engine takes and gives. The picture of a package is
// a SOC_REQUEST_IMAGE. The graph framework: neural.h.
#pragma once

#include <cstddef>

#include "soc/face_graphs.h"

constexpr u32 SOC_GRAPH_TEXT = 21; // of QRN_MODEL_FACE
constexpr u32 SOC_NODE_TEXT = 2;

/** The second input of a package. */
struct SOC_TEXT_PARAM {
    u32 type;       // SOC_TEXT_PARAM_TYPE
    float scale[2]; // 1
    u32 reserved12[2090];
};
static_assert(sizeof(SOC_TEXT_PARAM) == 12 + 8360);

constexpr u32 SOC_TEXT_PARAM_TYPE = 0x8C000304;

// --- Result --------------------------------------------------------------------------------------

constexpr u32 SOC_DATA_TEXT = 101; // SOC_TEXT_RESULT

enum SOC_TEXT_SHAPE : u32 { SOC_TEXT_POLYGON = 2, SOC_TEXT_RECT = 3 };

constexpr u32 SOC_TEXT_CHAR_SIZE = 3; // bytes, the last ones 0 for a short character

/** A line of text. Places are fractions of the picture. */
struct SOC_TEXT_LINE {
    u32 reserved0[4];
    u32 word16;
    u32 shape; // SOC_TEXT_SHAPE
    u32 reserved24[3];
    union {
        struct {
            u32 count;
            SAL_VideoPoint points[45];
        } polygon;
        NORM_RECT rect;
    };
    char characters[213][SOC_TEXT_CHAR_SIZE];
    u8 reserved1039;
    u8 characterCount;
    u8 reserved1041[3];
};
static_assert(sizeof(SOC_TEXT_LINE) == 1044);
static_assert(offsetof(SOC_TEXT_LINE, rect) == 36);
static_assert(offsetof(SOC_TEXT_LINE, characters) == 400);
static_assert(offsetof(SOC_TEXT_LINE, characterCount) == 1040);

struct SOC_TEXT_LINE_ENTRY {
    const SOC_TEXT_LINE *line;
    u32 reserved4[2];
};

struct SOC_TEXT_TARGET {
    u32 reserved0[46];
    SOC_TEXT_LINE_ENTRY lines[31]; // the first is no text
    u32 reserved556;
    u32 lineCount; // with the first
    u32 reserved564[3];
};
static_assert(sizeof(SOC_TEXT_TARGET) == 576);
static_assert(offsetof(SOC_TEXT_TARGET, lines) == 184);
static_assert(offsetof(SOC_TEXT_TARGET, lineCount) == 560);

struct SOC_TEXT_TARGETS {
    const SOC_TEXT_TARGET *targets;
    u32 count;
};

struct SOC_TEXT_ENTRY {
    u32 reserved0;
    u32 type; // 2 to 10: it has targets
    u32 reserved8[13];
    const SOC_TEXT_TARGETS *list;
};
static_assert(sizeof(SOC_TEXT_ENTRY) == 64);

struct SOC_TEXT_RESULT {
    SOC_TEXT_ENTRY entries[32];
    u32 entryCount;
    u32 reserved2052;
};
static_assert(sizeof(SOC_TEXT_RESULT) == 2056);
