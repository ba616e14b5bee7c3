// The debug overlay on the display listens here to what other modules do. It needs none of it
// today.
#pragma once

#include "dsp/types.h"

extern "C" {
void FbOsdGetCbFuncInfo(void *data, u32 type); // after each event to the host
void FbOsdGetFaceNumInfo(u32 faceCount);       // of each face list that is drawn
void FbOsdGetFacePosInfo(const NORM_RECT *position);
}
