// Display and framebuffer commands (group 0x8004) with their records. `chan` of SendCmdToDsp is the
// display device, for the framebuffer commands the framebuffer.
//
// Cameras are shown like a mirror, unless the output is HDMI or the host has chosen another mirror.
// What has to be read never is: still pictures, films, streams and thermal pictures.
//
// The first HAL_backLight gives a panel its power.
//
// A camera's picture fills its window, squeezed if need be. HOST_CMD_DISP_SET_REGION cuts it to the
// window's shape.
//
// Where a panel is built in on its side (boards.md), people see its `width` (DISP_DEV_PRM) as its
// height. A window's width is its height there, too, leftTopX counts from the top down, and
// leftTopY from the right to the left. The host draws upright in a framebuffer of `height` x
// `width` pixels, and refreshes it with `rotate` 3, or with 1 where the panel hangs the other way
// round.
//
// Boxes around faces are placed for the visible camera: on the infrared one they stand beside the
// faces. A box that would reach into a window on top is hidden.
#pragma once

#include "dsp/types.h"

enum DISP_HOST_CMD : u32 {
    HOST_CMD_DISP_START = 0x80040001,         // DISP_START_PRM
    HOST_CMD_DISP_STOP = 0x80040002,          // DISP_STOP_PRM
    HOST_CMD_DISP_SET_REGION = 0x80040003,    // DISP_CROP_PRM
    HOST_CMD_DISP_SET_ROTATE = 0x80040004,    // DISP_ROTATE_PRM
    HOST_CMD_DISP_SET_MIRROR = 0x80040005,    // DISP_MIRROR_PRM
    HOST_CMD_DISP_SET_VI_DISP = 0x80040006,   // DISP_SRC_PRM
    HOST_CMD_DISP_SET_VDEC_DISP = 0x80040007, // DISP_SRC_PRM
    HOST_CMD_DISP_DRAW_CORNER = 0x80040008,   // always fails
    HOST_CMD_DISP_SET_CSC = 0x80040009,       // any record; changes nothing
    HOST_CMD_DISP_FB_MMAP = 0x8004000A,       // HAL_FB_ATTR
    HOST_CMD_DISP_FB_UMAP = 0x8004000B,
    HOST_CMD_DISP_FB_FRESH = 0x8004000C,         // DISP_FB_FRESH_PRM
    HOST_CMD_DISP_FB_SNAP = 0x8004000D,          // what it shows goes into a file, see HAL_FB_ATTR
    HOST_CMD_DISP_SET_NOSIGNAL = 0x8004000F,     // DISP_NOSIGNAL_PRM
    HOST_CMD_DISP_SET_VIDEO_OUT = 0x80040010,    // u32: 0 wakes the display, else it sleeps
    HOST_CMD_DISP_SET_PTZ = 0x80040011,          // u32: not 0: channel 0 follows the face
    HOST_CMD_DISP_SET_FBE = 0x80040012,          // DISP_FBE_PRM
    HOST_CMD_DISP_SET_THERMO_PARAM = 0x80040013, // DISP_THERMO_PRM
    HOST_CMD_DISP_SET_USB_DISP = 0x80040015,     // u32: 1 shows the USB camera on display device 0
};

constexpr u32 DISP_CHN_NUM_MAX = 2; // display channels of a device

/**
 * Shows channels in their windows; channels that are not named stop. A window narrower than 4 or
 * lower than 2 pixels shows nothing.
 */
struct DISP_START_PRM {
    struct Entry {
        u32 uiChan;
        u32 leftTopX; // on the device, see above; the library rounds the window down, here too
        u32 leftTopY;
        u32 chnW;
        u32 chnH;
        u32 reserved20[2];
        u32 layer; // the lower one lies on top; of equal ones channel 1
        u32 reserved32[9];
    };
    u32 uiCnt;
    Entry entries[DISP_CHN_NUM_MAX];
};
static_assert(sizeof(DISP_START_PRM) == 4 + 2 * 68);

struct DISP_STOP_PRM {
    u32 uiCnt;
    u32 uiChan[DISP_CHN_NUM_MAX];
};
static_assert(sizeof(DISP_STOP_PRM) == 12);

struct DISP_ROTATE_PRM {
    u32 uiChan;
    u32 eRotate; // clockwise quarter turns, 0 to 3; until the channel starts again
};
static_assert(sizeof(DISP_ROTATE_PRM) == 8);

/**
 * The part of the camera's picture, 1920 x 1080, that a display channel shows. Where sensors lie on
 * their side (boards.md), x counts down from the top of the upright picture, and y from its left,
 * on boards 100 and 119 from its right.
 */
struct DISP_CROP_PRM {
    u32 uiCnt; // 1 or 2; only this one rectangle is used
    u32 enable;
    u32 uiChan;
    u32 x;
    u32 y;
    u32 w;
    u32 h;
};
static_assert(sizeof(DISP_CROP_PRM) == 28);

/**
 * For all windows of the device, which stay where they are. On a panel that is built in on its side
 * 3 stands for none, and 0 and 2 turn people upside down.
 */
struct DISP_MIRROR_PRM {
    u32 uiChan;
    u32 eMirror; // 0 none, as HDMI starts, 1 left and right, as others, 2 top and bottom, 3 both
};
static_assert(sizeof(DISP_MIRROR_PRM) == 8);

/** Which source each display channel shows; entry i of the arrays is one pair. */
struct DISP_SRC_PRM {
    u32 uiCnt;
    u32 addr[16];  // decoder channel or camera
    u32 voChn[16]; // display channel
    u32 alg[16];   // not 0: with face frames
};
static_assert(sizeof(DISP_SRC_PRM) == 196);

/**
 * A picture in place of a channel's source, until the host takes it down or chooses a source: only
 * the latter ends in a live picture, the former in a black window. The channel shows it whenever it
 * runs.
 */
struct DISP_NOSIGNAL_PRM {
    u32 enable; // 1 shows it, 0 takes it down
    u32 voChn;
    u32 format; // 2: a BMP file with 24 bits a pixel, else NV12
    u32 width;  // of NV12
    u32 height;
    const u8 *addr;
    u32 size; // bytes
};
static_assert(sizeof(DISP_NOSIGNAL_PRM) == 28);

/** Brightens the face on channel 0. */
struct DISP_FBE_PRM {
    u32 enable;
    u32 white; // levels, 0 to 10
    u32 fil;
};
static_assert(sizeof(DISP_FBE_PRM) == 12);

enum DISP_THERMO_SHOW : u32 {
    DISP_THERMO_SHOW_THERMAL,
    DISP_THERMO_SHOW_VISIBLE,
    DISP_THERMO_SHOW_BOTH, // as 3
};

/**
 * A thermal picture beside the live one, on channel 0. Each command brings the next picture; after
 * a change of the mirror the first one puts both right.
 */
struct DISP_THERMO_PRM {
    u32 enable;
    u32 showType;     // DISP_THERMO_SHOW
    const u8 *uiAddr; // JPEG, PNG or BMP file
    u32 uiSize;       // at most 204,800 bytes
    u32 wlX;          // where the live picture lies on the device
    u32 wlY;
    u32 wlW;
    u32 wlH;
    u32 thermoX; // where the thermal picture lies
    u32 thermoY;
    u32 thermoW;
    u32 thermoH;
    NORM_RECT mark; // to outline in the thermal picture; 0 x 0: nothing
};
static_assert(sizeof(DISP_THERMO_PRM) == 64);

/**
 * Memory into which the host draws: framebuffer 0 is its user interface, framebuffer 1 its mouse
 * cursor. The host sets count, width, height and bitsPerPixel, maps the framebuffer, and draws at
 * appVirAddr. HOST_CMD_DISP_FB_SNAP writes /home/config/dspdata/Fb_devNO0_600x1024.bmp, named after
 * framebuffer and size, and beside it what the host has drawn, with "Src_" in front.
 */
struct HAL_FB_ATTR {
    struct Entry {
        u32 reserved0[3];
        u32 width;
        u32 height;
        u32 reserved20;
        u32 bitsPerPixel; // 32: a byte each for blue, green, red and alpha
        u32 appVirAddr;   // the last three are filled by the library: here the host draws
        u32 reserved32;
        u32 devPhyAddr;
        u32 appPhyAddr;
    };
    u32 count; // 1 or 2; all entries change the same framebuffer, so the last one holds
    Entry entries[2];
};
static_assert(sizeof(HAL_FB_ATTR) == 92);

/** Puts what the host has drawn on the screen; of a cursor only that the record is there counts. */
struct DISP_FB_FRESH_PRM {
    u32 reserved0;
    u32 rotate; // clockwise quarter turns, 0 to 3
};
static_assert(sizeof(DISP_FB_FRESH_PRM) == 8);
