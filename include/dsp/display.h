// Display and framebuffer commands (group 0x8004) with their records. `chan` of SendCmdToDsp is the
// display device, for the framebuffer commands the framebuffer.
#pragma once

#include "dsp/types.h"

enum DISP_HOST_CMD : u32 {
    HOST_CMD_DISP_START = 0x80040001,
    HOST_CMD_DISP_STOP = 0x80040002,
    HOST_CMD_DISP_SET_REGION = 0x80040003, // DISP_CROP_PRM
    HOST_CMD_DISP_SET_ROTATE = 0x80040004,
    HOST_CMD_DISP_SET_MIRROR = 0x80040005,    // DISP_MIRROR_PRM
    HOST_CMD_DISP_SET_VI_DISP = 0x80040006,   // DISP_SRC_PRM
    HOST_CMD_DISP_SET_VDEC_DISP = 0x80040007, // DISP_SRC_PRM
    HOST_CMD_DISP_DRAW_CORNER = 0x80040008,
    HOST_CMD_DISP_SET_CSC = 0x80040009,
    HOST_CMD_DISP_FB_MMAP = 0x8004000A, // HAL_FB_ATTR
    HOST_CMD_DISP_FB_UMAP = 0x8004000B,
    HOST_CMD_DISP_FB_FRESH = 0x8004000C, // DISP_FB_FRESH_PRM
    HOST_CMD_DISP_FB_SNAP = 0x8004000D,  // writes what the framebuffer shows into BMP files
    HOST_CMD_DISP_SET_NOSIGNAL = 0x8004000F,
    HOST_CMD_DISP_SET_VIDEO_OUT = 0x80040010,
    HOST_CMD_DISP_SET_PTZ = 0x80040011,
    HOST_CMD_DISP_SET_FBE = 0x80040012,
    HOST_CMD_DISP_SET_THERMO_PARAM = 0x80040013,
    HOST_CMD_DISP_SET_USB_DISP = 0x80040015, // u32: 1 shows the USB camera on display device 0
};

/** The part of the source's picture that a display channel shows. */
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

struct DISP_MIRROR_PRM {
    u32 uiChan;
    u32 eMirror; // 0 to 3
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
 * Memory into which the host draws, 32 bits a pixel: framebuffer 0 is its user interface,
 * framebuffer 1 its mouse cursor.
 */
struct HAL_FB_ATTR {
    struct Entry {
        u32 reserved0[3];
        u32 width;
        u32 height;
        u32 reserved20;
        u32 bitsPerPixel;
        u32 appVirAddr; // the last three are filled by the library: here the host draws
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
