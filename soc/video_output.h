// The SoC's display output. Each of the two displays shows the picture that was pushed last, five
// masks over it, and a framebuffer over all. It turns a picture first, lays the masks on it, and
// mirrors both.
#pragma once

#include "dsp/types.h"
#include "soc/memory.h"

/** Records of hd_videoout_set and hd_videoout_get; a get gives what was set last. */
enum SOC_OUTPUT_PARAM : u32 {
    SOC_OUTPUT_COUNT_PARAM = 0,          // control path, read: u32, how many displays there are
    SOC_OUTPUT_LARGEST_PARAM = 1,        // control path, read: SOC_OUTPUT_SIZE
    SOC_OUTPUT_MODE_PARAM = 3,           // control path: SOC_OUTPUT_MODE
    SOC_OUTPUT_INPUT_PARAM = 6,          // video path: SOC_OUTPUT_INPUT, also while it runs
    SOC_OUTPUT_WINDOW_PARAM = 7,         // video path: SOC_OUTPUT_WINDOW
    SOC_FRAMEBUFFER_FORMAT_PARAM = 10,   // control path, as the next two: SOC_FRAMEBUFFER_FORMAT
    SOC_FRAMEBUFFER_BLENDING_PARAM = 11, // SOC_FRAMEBUFFER_BLENDING
    SOC_FRAMEBUFFER_ENABLE_PARAM = 12,   // SOC_FRAMEBUFFER_ENABLE
};

struct SOC_OUTPUT_SIZE {
    u32 width;
    u32 height;
};
static_assert(sizeof(SOC_OUTPUT_SIZE) == 8);

enum SocOutputType : u32 {
    SOC_OUTPUT_HDMI = 3,
    SOC_OUTPUT_CVBS = 5,
    SOC_OUTPUT_LCD = 8,
};

struct SOC_OUTPUT_MODE {
    u32 type; // SocOutputType; a record of zeros leaves the panel as it is
    u32 reserved4;
    u32 mode; // of HDMI 34, of CVBS 1, or 0 with 480 lines
};
static_assert(sizeof(SOC_OUTPUT_MODE) == 12);

/** What the path does with pushed pictures. */
struct SOC_OUTPUT_INPUT {
    u32 width;
    u32 height;
    u32 pixelFormat;
    u32 direction; // SocDirection, turned first
};
static_assert(sizeof(SOC_OUTPUT_INPUT) == 16);

/** Where the turned picture lies on the panel. */
struct SOC_OUTPUT_WINDOW {
    u32 visible; // 1
    u32 x;
    u32 y;
    u32 width;
    u32 height;
    u32 reserved20;
};
static_assert(sizeof(SOC_OUTPUT_WINDOW) == 24);

struct SOC_FRAMEBUFFER_FORMAT {
    u32 framebuffer; // 0
    u32 pixelFormat; // SOC_FORMAT_ARGB
};
static_assert(sizeof(SOC_FRAMEBUFFER_FORMAT) == 8);

struct SOC_FRAMEBUFFER_BLENDING {
    u32 framebuffer; // 0
    u8 alpha0;       // 255, as the next
    u8 alpha1;
    u8 reserved6[2];
};
static_assert(sizeof(SOC_FRAMEBUFFER_BLENDING) == 8);

struct SOC_FRAMEBUFFER_ENABLE {
    u32 framebuffer; // 0
    u32 enable;
};
static_assert(sizeof(SOC_FRAMEBUFFER_ENABLE) == 8);

/** A mask is a path of its own, from the display's input id to one of these output ids. */
constexpr u32 SOC_FIRST_MASK = 225;
constexpr u32 SOC_MASK_COUNT = 5;

/** Items of vendor_videoout_set. */
enum SOC_OUTPUT_ITEM : u32 {
    SOC_MASK_ITEM = 0,               // target is the mask's path: SOC_MASK
    SOC_FRAMEBUFFER_MEMORY_ITEM = 1, // target is the display, as below: SOC_FRAMEBUFFER_MEMORY
    SOC_STANDBY_ITEM = 3,            // no record
    SOC_WAKE_ITEM = 4,               // no record
};

/** The four corners of a box: two strokes with a gap between them along each edge. */
struct SOC_MASK {
    u32 color;
    u32 x; // on the panel
    u32 y;
    u32 horizontalStroke;
    u32 horizontalGap;
    u32 verticalStroke;
    u32 verticalGap;
    u32 horizontalThickness;
    u32 verticalThickness;
};
static_assert(sizeof(SOC_MASK) == 36);

struct SOC_FRAMEBUFFER_MEMORY {
    u32 framebuffer; // 0
    u32 phyAddr;
    u32 size;
};
static_assert(sizeof(SOC_FRAMEBUFFER_MEMORY) == 12);

constexpr i32 SOC_OUTPUT_FULL = -55; // of a push: for the moment

extern "C" {
i32 hd_videoout_open(u32 in, u32 out, u32 *path); // there is no close
i32 hd_videoout_set(u32 path, u32 parameter, const void *record);
i32 hd_videoout_get(u32 path, u32 parameter, void *record);
i32 hd_videoout_start(u32 path);
i32 hd_videoout_stop(u32 path);
/** The picture is the caller's again when this returns. */
i32 hd_videoout_push_in_buf(u32 path, const SOC_VIDEO_FRAME *frame, void *reserved, i32 waitMs);
i32 vendor_videoout_set(u32 target, u32 item, const void *record);
}
