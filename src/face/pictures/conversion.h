// Turns pictures of the host into JPEGs of another size or kind, without a look at faces.
#pragma once

#include "dsp/face.h"

extern "C" {
i32 Dfr_ImageJpegScale(JPG_SCALE_PRM *pstJpgScale);
i32 Dfr_ImageGetBMP24ToJpeg(BMP_TO_JPEG_PRM *pstBmpToJpeg);
}
