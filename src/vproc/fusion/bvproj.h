// The geometry of the camera pair: the table that brings the visible picture onto the infrared one,
// and how far both lie apart for a nearer or farther face.
#pragma once

#include "dsp/types.h"
#include "soc/binocular_projection.h"

constexpr u32 BVPROJ_LUT_SIZE = SOC_PROJECTION_SIDE * SOC_PROJECTION_SIDE;

/** The calibration of the infrared (left) and the visible camera (right). */
struct BvprojCamCablic {
    float fLeftCamK[9];
    float fLeftCamD[8];
    float fRightCamK[9];
    float fRightCamD[8];
    float fExtrinsicR[9];
    float fExtrinsicT[3];
    float fLeftCamP[12];
    float fRightCamP[12];
};
static_assert(sizeof(BvprojCamCablic) == 70 * sizeof(float));

extern "C" {
i32 Bvproj_aiBvProjInit();
i32 Bvproj_aiBvProjVersion();
i32 Bvproj_aiGetCamCablic();
i32 Bvproj_aiGetCamCablicFromDevice(BvprojCamCablic *cal);
i32 Bvproj_getDefaultCablicPrm(BvprojCamCablic *cal);
i32 Bvproj_printCablicPrm(const BvprojCamCablic *cal); // kept for its name
void bv_param_int2float_2DArray(const u32 *raw, float *out, u32 n);

i32 Bvproj_aiBvProjProcess();
i32 Bvproj_aiBvProjSave2dlut();
void Bvproj_aiGetExpValue(u32 *out, double fraction); // the nearest quarter, 3 at most
/** Copies the table into room for `count` entries; -1 also when there is none. */
i32 Bvproj_get2dlutData(u32 *buffer, u32 count);
i32 Bvproj_save2dlut(const char *path, const void *buffer, u32 length); // kept for its name

/** Metres to pixels. Small changes of the distance count for nothing. */
i32 Bvproj_aiGetShiftByDist(const float *distance, i32 *shift);
/** Where the pixel (x, y) of a warped picture of 1920 x 1080 comes from. */
i32 Bvproj_aiInvserse(const u32 *points, u32 count, u32 *out); // kept for its name

u32 CHANGE2LITTLE(u32 x); // kept for its name
}

namespace dsp {

/** Whether pictures come to fusion higher than wide, with such a turn of the sensors. */
bool fusesUpright(u32 rotation);

} // namespace dsp
