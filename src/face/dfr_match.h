// Pairs the faces that the visible and the infrared camera see, and carries a face over from one
// picture to the other. Left is the infrared camera.
#pragma once

#include "dsp/capture.h"
#include "dsp/face.h"

struct DfrFaceRec;
struct FACE_PROJ_INPUT;
struct FACE_PROJ_OUTPUT;

extern "C" {
i32 Dfr_CablicCreate();
i32 Dfr_CablicInit(u32 afType);                // once: the face distance by the lens type
i32 Dfr_CablicDistance(const float *distance); // at which faces are taken to be, up to 10 metres
i32 Dfr_CablicParam(const DFR_CALIB_PARAM *calib);
i32 Dfr_CablicResolution(u32 width, u32 height);

i32 Dfr_CablicJudge(u32 *enable); // 1 once the cameras are calibrated
i32 Dfr_CablicGetVersion(DfrFrVersion *frVersion);
i32 Dfr_CablicParamSave(); // writes the calibration to a file, once

/** Whether an infrared and a visible face are the same one. */
i32 Dfr_CablicMatch(const DfrFaceRec *leftFace, const DfrFaceRec *rightFace, i32 *pairCount);
/** The rectangle in the other picture: `direction` is 1 from the infrared, 0 from the visible. */
i32 Dfr_CablicRectReserve(const NORM_RECT *rect, NORM_RECT *outRect, i32 direction);
/** The points, too; only with a calibration. `direction`: 1 from infrared, 2 from visible. */
i32 Dfr_CablicReserve(const DfrFaceRec *srcFace, DfrFaceRec *dstFace, i32 direction);

/** Called by the engine with the faces of both pictures. */
i32 Dfr_CablicEngProcess(FACE_PROJ_INPUT *in, FACE_PROJ_OUTPUT *out);
i32 Dfr_CablicEngControl(u32 on); // 0: the engine takes any two faces for a pair
}
