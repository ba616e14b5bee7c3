// The two stereo libraries: how far away a face is, and where a face of one camera stands in the
// picture of the other. Left is the infrared camera, right the visible one. Rectangles and points
// are fractions of the picture. 1 is success.
#pragma once

#include <cstddef>

#include "dsp/capture.h"
#include "dsp/types.h"

constexpr i32 SOC_STEREO_OK = 1;
constexpr u32 SOC_STEREO_CONFIG = 2; // the key of every configuration

struct SOC_STEREO_MEMORY {
    u32 size; // written by GetMemSize
    u32 reserved4[3];
    void *base; // 16-byte aligned, for the life of the handle
    u32 reserved20;
};
static_assert(sizeof(SOC_STEREO_MEMORY) == 24);

struct SOC_STEREO_VERSION {
    u32 svn;
    u32 library;
    u32 compileDate;
    u32 reserved12;
};
static_assert(sizeof(SOC_STEREO_VERSION) == 16);

struct FACE_PROJ_FACE {
    NORM_RECT rect;
    SAL_VideoPoint points[5];
};
static_assert(sizeof(FACE_PROJ_FACE) == 56);

struct FACE_PROJ_IMAGE {
    u32 width;
    u32 height;
    u32 faceNum;
    FACE_PROJ_FACE faces[10];
};
static_assert(sizeof(FACE_PROJ_IMAGE) == 572);

// --- Projection ----------------------------------------------------------------------------------

struct FACE_PROJ_CONFIG {
    DFR_CALIB_PARAM calib;
    i32 useDepthPre; // 0
    u32 reserved372;
    double score_threshold; // 0.5
};
static_assert(sizeof(FACE_PROJ_CONFIG) == 384);

/** What GetConfig gives. */
struct FACE_PROJ_STATE {
    FACE_PROJ_CONFIG config;
    SOC_STEREO_VERSION version;
};
static_assert(sizeof(FACE_PROJ_STATE) == 400);

/** With an empty face 0 on one side, face 0 of the other is moved there; else the two are paired.
 */
struct FACE_PROJ_INPUT {
    FACE_PROJ_IMAGE left;
    FACE_PROJ_IMAGE right;
    float distances[10]; // metres
    u32 reserved1184;
};
static_assert(sizeof(FACE_PROJ_INPUT) == 1188);

struct FACE_PROJ_OUTPUT {
    i32 pairs;
    u32 reserved4[30];
    SAL_VideoPoint points[5]; // of the moved face, as the next two
    float x;
    float y;
    u32 reserved172[108];
};
static_assert(sizeof(FACE_PROJ_OUTPUT) == 604);
static_assert(offsetof(FACE_PROJ_OUTPUT, points) == 124);
static_assert(offsetof(FACE_PROJ_OUTPUT, x) == 164);

// --- Depth ---------------------------------------------------------------------------------------

struct FACE_DEPTH_INST_PARAM {
    double yaw;
    double pitch;
    double cam2edge;
    double widthChannel;
    double criticalWidth;
};
static_assert(sizeof(FACE_DEPTH_INST_PARAM) == 40);

struct FACE_DEPTH_CONFIG {
    DFR_CALIB_PARAM calib;
    FACE_DEPTH_INST_PARAM inst;
};
static_assert(sizeof(FACE_DEPTH_CONFIG) == 408);

/** What GetConfig gives. */
struct FACE_DEPTH_STATE {
    FACE_DEPTH_CONFIG config;
    SOC_STEREO_VERSION version;
};
static_assert(sizeof(FACE_DEPTH_STATE) == 424);

/** The same face in both pictures. */
struct FACE_DEPTH_INPUT {
    FACE_PROJ_IMAGE left;
    FACE_PROJ_IMAGE right;
};
static_assert(sizeof(FACE_DEPTH_INPUT) == 1144);

struct FACE_DEPTH_OUTPUT {
    u32 reserved0[10];
    double distance; // metres
    u32 reserved48[38];
};
static_assert(sizeof(FACE_DEPTH_OUTPUT) == 200);
static_assert(offsetof(FACE_DEPTH_OUTPUT, distance) == 40);

extern "C" {
i32 ZORFACE_RECT_PROJ_GetMemSize(SOC_STEREO_MEMORY *memory);
i32 ZORFACE_RECT_PROJ_Create(SOC_STEREO_MEMORY *memory, void **handle);
i32 ZORFACE_RECT_PROJ_SetConfig(void *handle, u32 key, const void *config, u32 size);
i32 ZORFACE_RECT_PROJ_GetConfig(void *handle, u32 key, void *state, u32 size);
i32 ZORFACE_RECT_PROJ_Process(void *handle, const FACE_PROJ_INPUT *in, u32 inSize,
                              FACE_PROJ_OUTPUT *out, u32 outSize);

i32 ZORFACE_DEPTH_GetMemSize(SOC_STEREO_MEMORY *memory);
i32 ZORFACE_DEPTH_Create(SOC_STEREO_MEMORY *memory, void **handle);
i32 ZORFACE_DEPTH_SetConfig(void *handle, u32 key, const void *config, u32 size);
i32 ZORFACE_DEPTH_GetConfig(void *handle, u32 key, void *state, u32 size);
i32 ZORFACE_DEPTH_Process(void *handle, const FACE_DEPTH_INPUT *in, u32 inSize,
                          FACE_DEPTH_OUTPUT *out, u32 outSize);
}
