// What the cameras tell and ask the folders above them; entry/links.cpp passes it on.
#pragma once

#include "dsp/capture.h"

namespace dsp {

// --- Frame distribution --------------------------------------------------------------------------

i32 mirrorPictures(u32 chan, u32 mirror); // 1 left and right, 2 top and bottom, 3 both
i32 tellWdrMode(u32 chan, u32 wdrMode);   // VI_WDR_LINEAR or VI_WDR_SHDR

// --- Motion detection ----------------------------------------------------------------------------

/** Until the release it takes no picture of the camera. */
i32 holdMotionDetection(u32 chan);
i32 releaseMotionDetection(u32 chan);

// --- Faces ---------------------------------------------------------------------------------------

/** Two cameras see each face: it is paired, and its distance measured. */
void prepareFacePairing();
i32 calibrateFacePairs(const DFR_CALIB_PARAM *calib);
i32 calibrateFaceDistance(const DFR_CALIB_PARAM *calib);

void tellLensType(u32 afType);
i32 tellRotation(u32 rotation); // quarter turns

} // namespace dsp
