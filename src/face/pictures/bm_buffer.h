// The buffer of a picture from which a face is learnt.
#pragma once

#include "face/dfr_buffer.h"

struct BmBufInfo : DfrEngBuffer {
    // For the engine layer.
    SAL_FRAME_BUF *frames[2]; // the picture; 32 × 32 for a helmet
    u32 procMode;             // SOC_MODE_PICTURE_MODEL or SOC_MODE_PICTURE_FACES
    u32 engineWord;           // of the host
    u32 hasFace;              // 1: `face` says where the face is
    DfrFaceRec face;

    SOC_FACE_ATTRIBUTE attribute; // filled by the engine layer
};
