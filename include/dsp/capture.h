// Camera commands (groups 0x8001 and 0x8007) with their records: capture, picture geometry, light
// and ISP. `chan` of SendCmdToDsp is the camera, 0 visible and 1 infrared.
//
// A camera serves six to eight users at once: boards.md tells how many. What comes too late is
// refused with -1, so start first what matters most. These count:
// - each stream; those of the visible camera as one where it serves eight users, and not at all
//   where it serves six
// - each window that shows the camera
// - faces, as two
// - snapshots, text, codes, tampering and text recognition, all together as one
// - image fusion, where the camera serves eight users
// - HOST_CMD_START_FUSION_PIC, until it returns
// Faces and fusion go on counting when they have stopped, a window until it shows the other camera.
// Motion detection always finds its place.
#pragma once

#include <cstddef>

#include "dsp/types.h"

enum CAPT_HOST_CMD : u32 {
    HOST_CMD_CAPT_START = 0x80010001,
    HOST_CMD_CAPT_STOP = 0x80010002,
    HOST_CMD_CAPT_SET_VIDEO_PARAM = 0x80010003, // CAPT_CROP_PRM
    HOST_CMD_CAPT_SET_ROTATE = 0x80010004,      // no effect: the hardware record decides
    HOST_CMD_CAPT_SET_MIRROR = 0x80010005,      // CAPT_MIRROR_PRM
    HOST_CMD_CAPT_SET_WDR = 0x80010006,         // u32: 1 two exposures per picture, 0 one
    HOST_CMD_CAPT_SET_CALIB_PARAM = 0x80010008, // DFR_CALIB_PARAM
    HOST_CMD_CAPT_SET_OFFSET = 0x8001000C,      // CAPT_CENTER_OFFSET

    HOST_CMD_USB_CAPT_START = 0x80011001, // pictures come as soon as a camera is plugged in
    HOST_CMD_USB_CAPT_STOP = 0x80011002,

    HOST_CMD_CAPT_LIGHT_CTRL = 0x80070001, // CAPT_LIGHT_PRM
    HOST_CMD_SET_ISP_PARAM = 0x80070002,   // CAPT_ISP_KEY_PRM
    HOST_CMD_GET_ISP_PARAM = 0x80070003,   // CAPT_ISP_KEY_PRM, the value is filled
    HOST_CMD_SENSOR_START = 0x80070100,    // wakes a sensor from standby
    HOST_CMD_SENSOR_STOP = 0x80070101,     // standby; what uses the camera goes on when it wakes
};

/** The part of the visible camera's picture that consumers show, in pixels of the whole picture. */
struct CAPT_CROP_PRM {
    u32 mode; // 1 applies the rectangle, any other value goes back to the centre-offset window
    u32 reserved;
    u32 uiX;
    u32 uiY;
    u32 uiW; // at least 4, as the height
    u32 uiH;
};
static_assert(sizeof(CAPT_CROP_PRM) == 24);

/** Moves the centre of the visible camera's window and keeps as much of the picture as it can. */
struct CAPT_CENTER_OFFSET {
    u32 mode; // 1 applies the offset, 0 goes back to the whole picture
    i32 uiCenterX;
    i32 uiCenterY;
};
static_assert(sizeof(CAPT_CENTER_OFFSET) == 12);

/**
 * Mirrors as the sensor sees it. Where sensors lie on their side (boards.md), 1 turns people upside
 * down, and 2 exchanges left and right. On boards 108 and 130, camera 1 does not mean the infrared
 * one here: it mirrors the visible one's pictures once they are upright. Codes may not be found in
 * mirrored pictures.
 */
struct CAPT_MIRROR_PRM {
    u32 reserved;
    u32 mode; // 0 none, 1 left and right, 2 top and bottom, 3 both
};
static_assert(sizeof(CAPT_MIRROR_PRM) == 8);

/** Stereo calibration of the camera pair; matrices row by row. */
struct DFR_CALIB_PARAM {
    double left_cam_k[9];
    double left_cam_d[8];
    double right_cam_k[9];
    double right_cam_d[8];
    double extrinsic_R[9];
    double extrinsic_T[3];
};
static_assert(sizeof(DFR_CALIB_PARAM) == 368);
static_assert(offsetof(DFR_CALIB_PARAM, extrinsic_T) == 344);

struct CAPT_LIGHT_PRM {
    u32 reserved;
    u32 level; // 0 to 100
};
static_assert(sizeof(CAPT_LIGHT_PRM) == 8);

/** One numbered setting of a camera's ISP. */
struct CAPT_ISP_KEY_PRM {
    u32 key;
    i32 value;
};
static_assert(sizeof(CAPT_ISP_KEY_PRM) == 8);

constexpr u32 CAPT_ISP_KEY_IS_DAY = 45; // read: 1 day, 0 night
