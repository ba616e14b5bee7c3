// The debug overlay's text: entries become lines, the lines of a region lie below each other, and
// the regions side by side on the canvas, the buffer into which the host draws its user interface.
// Entries come from the thread that asks all modules (fb_osd_status), everything else happens on
// the thread that draws (fb_osd).
#pragma once

#include <atomic>

#include "encode/osd_font.h"
#include "platform/queue.h"
#include "platform/worker.h"

constexpr u32 FBOSD_REGION_MAX = 13;
constexpr u32 FBOSD_LINE_MAX = 16; // of a region
constexpr u32 FBOSD_ENTRY_MAX = 32;
constexpr u32 FBOSD_VALUE_MAX = 4;
constexpr u32 FBOSD_TEXT_LEN = 32; // with its end

enum FBOSD_REGION : u32 {
    FBOSD_SYS,
    FBOSD_VENC,
    FBOSD_VI,
    FBOSD_VDEC,
    FBOSD_VO,
    FBOSD_AUDIO,
    FBOSD_MICRO_AI,
    FBOSD_DFR_COMMON,
    FBOSD_SPARE, // this one and all behind it are empty, and placed by entries
};

enum FBOSD_DATA_TYPE : u32 {
    FBOSD_SIGNED,
    FBOSD_UNSIGNED,
    FBOSD_FLOAT,
    FBOSD_STRING,
    FBOSD_WIDE_STRING, // of characters of two bytes
};

enum FBOSD_KIND : u32 {
    FBOSD_KIND_LINE,
    FBOSD_KIND_POSITION, // of the region: distance from the right edge, y, and two values for later
    FBOSD_KIND_SPARE,    // how many spare regions are shown
    FBOSD_KIND_PICTURE,  // ARGB pixels for the lower left corner: address, width, height, 4
};

union FBOSD_VALUE {
    u32 number;
    float real;
    char text[FBOSD_TEXT_LEN];
};

struct FBOSD_DATA_ENTRY {
    u32 line; // not 0: the line keeps its place when its name changes
    u32 region;
    u32 nameType;              // FBOSD_STRING or FBOSD_WIDE_STRING
    char name[FBOSD_TEXT_LEN]; // "NULL": the line has only values
    u32 dataNum;               // values, 1 to 4
    u32 dataType;              // FBOSD_DATA_TYPE
    FBOSD_VALUE data[FBOSD_VALUE_MAX];
    u32 kind; // FBOSD_KIND
};
static_assert(sizeof(FBOSD_DATA_ENTRY) == 184);

struct FBOSD_CHAR {
    const u8 *glyph;
    u32 width;
    u32 colour; // ARGB
};

/** How large a line is: a pixel of a glyph becomes a square of so many pixels. */
enum FBOSD_SCALE : u32 { FBOSD_SCALE_1, FBOSD_SCALE_2, FBOSD_SCALE_3 };

struct FBOSD_LINE {
    u32 line; // as in its entries, like the next two
    char name[FBOSD_TEXT_LEN];
    u32 dataType;
    std::atomic<u32> scaleKind; // FBOSD_SCALE; may be changed at any time
    u32 scale;                  // 1 to 3, with `draw` from scaleKind when the line is placed
    OSD_SCALER<u32> draw;
    u32 top; // below the region's upper edge
    u32 charCount;
    FBOSD_CHAR chars[120]; // a name, a colon and the text of four values are 95 at most
};

struct FBOSD_REGION_CTRL {
    u32 isHidden;
    u32 x;
    u32 y;
    u32 width;
    u32 height;
    u32 lineCount;
    u32 shownCount; // of them above the canvas's lower edge
    FBOSD_LINE lines[FBOSD_LINE_MAX];
    SAL_QUE *fullQue;
    SAL_QUE *emptyQue;
    FBOSD_DATA_ENTRY entries[FBOSD_ENTRY_MAX];
};

struct FBOSD_CANVAS {
    u32 *pixels; // without gaps between lines
    u32 width;
    u32 height;
};

struct FBOSD_PICTURE {
    const u32 *pixels;
    u32 width;
    u32 height;
};

struct FBOSD_CHN_INFO {
    std::atomic<u32> isStarted;
    std::atomic<u32> colour; // ARGB, of characters that are placed from now on
    u32 attribute;
    OSD_FONTS fonts;
    FBOSD_REGION_CTRL *regions[FBOSD_REGION_MAX];
    u32 canvasWidth;
    FBOSD_PICTURE picture; // what is shown; only its size counts once it has been drawn
    dsp::Worker refreshThread;
    dsp::Worker infoThread;
};

extern "C" {
extern FBOSD_CHN_INFO gstOsdChnInfo;

/** Hands a copy to the thread that draws. 0, also when there is no room for it, or -1. */
i32 FbOsd_PutIn(const FBOSD_DATA_ENTRY *entry);
i32 FbOsdRegionInit(FBOSD_CHN_INFO *ctrl); // the title lines

i32 GetOsdLineIndex(FBOSD_REGION_CTRL *region, const FBOSD_DATA_ENTRY *entry);
i32 SetInfoToChar(FBOSD_REGION_CTRL *region, u32 line, const FBOSD_DATA_ENTRY *entry);
void SetDrawFuncType(FBOSD_LINE *line);
void SetOsdlinePos(FBOSD_CHN_INFO *ctrl, u32 region, const FBOSD_CANVAS &canvas);
i32 DrawCharOnFb(const FBOSD_CHN_INFO *ctrl, u32 region, u32 line, const FBOSD_CANVAS &canvas);
void DrawImgOnFb(FBOSD_CHN_INFO *ctrl, const FBOSD_CANVAS &canvas);
void ClearRegionFb(const FBOSD_CHN_INFO *ctrl, const FBOSD_CANVAS &canvas);
}
