// What the host sets for faces, and what it asks about them.
#pragma once

#include "dsp/face.h"

struct DFR_IN_PROP;

extern "C" {
i32 Dfr_drvCurInPropCopy(DFR_IN_PROP *prop); // as they are now

// For the host's commands.
i32 Dfr_drvSetFaceLdPrm(DfrLdParam *prm); // may fill solidType
i32 Dfr_drvSetFdRoiRect(const DfrRoiRect *pRoiRect);
i32 Dfr_drvSetHelmetCtrl(const DfrHelmetCtrl *pstHelmetInfo);
i32 Dfr_drvSetCbPicCtrl(const DfrPicCbCtrl *pstPicCbCtrl);
i32 Dfr_drvSet1vNSimThreshold(const Dfr1vNSimThreshold *threshold);
i32 Dfr_drvSetFaceScore(const float *prm); // one that is out of range: any face
i32 Dfr_drvGetFaceScore(float *prm);
i32 Dfr_drvSetImageDet(const DfrImageDetParam *prm);
i32 Dfr_drvGetFrVersion(u32 chan, DfrFrVersion *pstFrVersion);
}

namespace dsp {

/** Whether the cameras are calibrated. */
u32 areCamerasCalibrated();

/** Decides whether faces are paired. */
void judgePairing(DFR_IN_PROP &prop, u32 areCalibrated);

/** A text of the liveness library, by FLD_KEY. */
struct LivenessText {
    char text[1024 + 1]; // the library ends no full one
};
LivenessText livenessText(u32 key);

} // namespace dsp
