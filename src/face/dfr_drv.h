// The face pipeline as other modules see it: the faces before the cameras, and settings.
#pragma once

#include <cstddef>

#include "dsp/types.h"

constexpr u32 DFR_FACE_PRM_MAX = 10;

/** What is known about a face. The face module leaves it empty. */
struct DFR_FACE_DETAIL {
    u32 colorFlag;
    u32 retFlag;
    float pitch;
    float yaw;
    float roll;
    float eyedis;
    i32 luma;
    float similar;
};
static_assert(sizeof(DFR_FACE_DETAIL) == 32);

/** The faces of the newest picture, in the visible camera's picture. */
struct DFR_FACE_PRM {
    u32 faceNum;
    u32 rotation;                      // quarter turns of the cameras' pictures
    u32 source;                        // the camera that found them: 0 visible, 1 infrared
    NORM_RECT rects[DFR_FACE_PRM_MAX]; // all zero: too small to be shown
    DFR_FACE_DETAIL details[DFR_FACE_PRM_MAX];
};

extern "C" {
/** Empty without a face module. After a stop only the first one who asks sees the last faces. */
i32 Dfr_askGetFacePrm(DFR_FACE_PRM *prm);
i32 Dfr_drvGetSolidType(); // of liveness, DFR_LD_TYPE

i32 Dfr_drvSetRotation(u32 rotation);                 // quarter turns of the captured pictures
i32 Dfr_drvSolidSetPrm(u32 chan, u32 key, u32 value); // liveness, as FldKeyParam
}
