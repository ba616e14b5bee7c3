// Text, date and time in streams and snapshots (group 0x8006), and the debug overlay on the
// display. `chan` of SendCmdToDsp is the visible camera's stream, or the snapshot device.
#pragma once

#include <cstddef>

#include "dsp/types.h"

enum OSD_HOST_CMD : u32 {
    // Streams 0 to 2. On boards 129 and 131 a command for stream 0 goes to the others as well.
    HOST_CMD_SET_ENC_OSD = 0x80060001,   // OSD_CHN_PARAM; replaces all lines
    HOST_CMD_START_ENC_OSD = 0x80060003, // all starts: -1 until the host has brought a font
    HOST_CMD_STOP_ENC_OSD = 0x80060004,

    // Snapshot devices 0 and 1.
    HOST_CMD_SET_JPEG_OSD = 0x80060005, // OSD_CHN_PARAM
    HOST_CMD_START_JPEG_OSD = 0x80060007,
    HOST_CMD_STOP_JPEG_OSD = 0x80060008,

    // Snapshots of recognised faces: channel 0.
    HOST_CMD_SET_FR_JPEG_OSD = 0x80060009, // OSD_CHN_PARAM
    HOST_CMD_START_FR_JPEG_OSD = 0x80060011,
    HOST_CMD_STOP_FR_JPEG_OSD = 0x80060012,

    HOST_CMD_UPDATE_FONT_LIB = 0x80060400, // FONT_LIB_INFO_ST_V2
};

/**
 * Characters of a line: ASCII codes below 255, two-byte Chinese codes (the first byte in bits 8 to
 * 15), and these fields, which follow the clock. A field shows once in each channel.
 *
 * They show UTC, whatever the time zone. For local time send plain digits, or set the device's
 * clock to it, which also moves the dates of recordings.
 */
enum OSD_TAG : u32 {
    OSD_TAG_YEAR = 0x9000,       // four digits
    OSD_TAG_SHORT_YEAR = 0x9001, // two digits, as all numbers that follow
    OSD_TAG_MONTH_NAME = 0x9002, // "Jan"
    OSD_TAG_MONTH = 0x9003,
    OSD_TAG_DAY = 0x9004,
    OSD_TAG_WEEKDAY_GLYPH = 0x9005, // two characters of the ASCII font, from 2 x weekday on
    OSD_TAG_WEEKDAY_NAME = 0x9006,  // "Sun"
    OSD_TAG_WEEKDAY_CHINESE = 0x9007,
    OSD_TAG_HOUR = 0x9008,    // 0 to 23
    OSD_TAG_HOUR_12 = 0x9009, // 1 to 12
    OSD_TAG_MINUTE = 0x900A,
    OSD_TAG_SECOND = 0x900B,
    OSD_TAG_AM_PM = 0x900C,
};

constexpr u32 OSD_LINE_MAX = 8;
constexpr u32 OSD_CHAR_MAX = 120; // of a line

struct OSD_LINE_PARAM {
    u32 charCount;
    u16 x; // on a grid of 704 x 576 over the picture, 704 x 480 when a camera is set to NTSC
    u16 y;
    u32 size[2]; // {0, 0} and {0, 1} small, {2, 2} large, else between them
    u32 chars[OSD_CHAR_MAX];
};
static_assert(sizeof(OSD_LINE_PARAM) == 496);

/**
 * The lines of a channel. In a running stream the lines before stay until these are drawn, about a
 * third of a second later. Each character is white where the picture is dark, else black. A
 * snapshot leaves out what would lie over a line before it.
 */
struct OSD_CHN_PARAM {
    u32 reserved0;
    u32 colour; // no effect, like the two options
    u32 reserved8;
    u32 option12;
    u32 reserved16;
    u32 option20;
    OSD_LINE_PARAM lines[OSD_LINE_MAX];
};
static_assert(sizeof(OSD_CHN_PARAM) == 3992);
static_assert(offsetof(OSD_CHN_PARAM, lines) == 24);

/**
 * Fonts in place of those in DSP_INIT_PARA; the library copies them. One bit for each pixel, the
 * leftmost in the top bit, rows from top to bottom: 8 x 16 for ASCII codes, 16 x 16 for GBK codes.
 */
struct FONT_LIB_INFO_ST_V2 {
    const u8 *pfontAscLib;
    const u8 *pfontGbkLib;
    u32 AscLen; // bytes
    u32 GbkLen;
};
static_assert(sizeof(FONT_LIB_INFO_ST_V2) == 16);

// --- The debug overlay -------------------------------------------------------------------------

struct FBOSD_ATTR {
    u32 attribute; // kept, no effect
    u32 reserved4;
    u32 colour; // 1 white, else black
};
static_assert(sizeof(FBOSD_ATTR) == 12);

extern "C" {
/**
 * Writes the state of all modules over framebuffer 0, which the host must have mapped and does not
 * draw into meanwhile. 0, also when it runs already, or -1.
 */
i32 FbOsd_tskCreat();
i32 FbOsd_tskSetAttribute(const FBOSD_ATTR *attr);
i32 FbOsd_tskDelete();
}
