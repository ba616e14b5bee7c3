// Checks and compares face models, apart from the live faces.
#pragma once

#include "dsp/face.h"

extern "C" {
i32 DfrHal_CheckModel(const void *model, u32 length, u32 *result); // 0 valid, 1 invalid
/** Similarity of two models; the library's status. Also called within a consumer. */
i32 DfrHal_Compare(const void *first, const void *second, u32 length, float *similarity);
/** The best match in the whole pool; the library's status. */
i32 DfrHal_Compare1VN(FACE_POOL_1VN_REQ *request);

/** What the comparisons need; the first one creates it. */
i32 DfrHal_ExternCompareInit();
}
