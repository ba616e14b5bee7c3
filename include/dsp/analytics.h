// Motion, scene-change and 2D-code commands (group 0x8009). `chan` of SendCmdToDsp is the camera.
#pragma once

#include <cstddef>

#include "dsp/types.h"

enum VDA_HOST_CMD : u32 {
    HOST_CMD_MD_START = 0x80090001, // one camera at a time
    HOST_CMD_MD_STOP = 0x80090002,
    HOST_CMD_MD_SET_PARAM = 0x80090003, // MD_PARAM
    HOST_CMD_CD_CTRL = 0x80090004,      // CD_CTRL_PARAM; always the visible camera
    HOST_CMD_QR_START = 0x80090006,     // QR_PARAM or none; on channel 1: only writes the searched
                                        // pictures to files
    HOST_CMD_QR_STOP = 0x80090007,      // as HOST_CMD_QR_START
};

struct MD_PARAM {
    u32 level; // 0 the most sensitive, to 6; 3 at the start
};

/**
 * Of STREAM_ELEMENT_MD_RESULT: what has moved, in a grid of 22 columns and 18 rows over the picture
 * as the sensor gives it. With a sensor that is built in on its side the grid lies on its side,
 * too.
 */
struct MD_GRID {
    u32 rowMask[18]; // from the top; bit 0 is the leftmost column
};
static_assert(sizeof(MD_GRID) == 72);

struct CD_REGION { // in pixels of the picture that the camera delivers
    u32 x;
    u32 y;
    u32 width;
    u32 height;
};

struct CD_CTRL_PARAM {
    u32 enable; // 1, else it stops
    u32 level;  // 1, or 2 to notice weaker changes
    u32 reserved8;
    CD_REGION region; // that is watched; one without area: the whole picture
};
static_assert(sizeof(CD_CTRL_PARAM) == 28);

/**
 * Of STREAM_ELEMENT_CD_RESULT: somebody has covered or turned the camera. It comes up to ten times
 * a second for one or two seconds, not for as long as the camera is covered, and again when the
 * view is free.
 */
struct CD_RESULT {
    u32 channel;
    u32 isChanged; // 1
    u32 reserved8[2];
};
static_assert(sizeof(CD_RESULT) == 16);

enum QR_SRC_CAM : u32 { QR_SRC_VISIBLE, QR_SRC_USB, QR_SRC_MAX };

/**
 * Where visitors hold their codes: a search, once a second, sees the middle of the upright picture
 * alone. That is 576 x 576 pixels of 1920 x 1080 or 1080 x 1920, on board 108 those 142 lines
 * higher. The ID-card reader (board 40) sees 1280 x 1024, in its USB camera's 1600 x 1200, too.
 */
struct QR_PARAM {
    u32 srcCam; // QR_SRC_CAM
};

/** Of STREAM_ELEMENT_CODE_RESULT, whose channel is the QR_SRC_CAM. */
struct CODE_RESULT {
    const char *text; // UTF-8, valid during the event
    u32 length;       // bytes; there may be no end mark
    float x;          // middle of the code, in pixels of the searched window
    float y;
    float reserved16[4];
    float angle; // of its upper edge, degrees clockwise
};
static_assert(sizeof(CODE_RESULT) == 36);
static_assert(offsetof(CODE_RESULT, angle) == 32);
