// Tells the host, or who waits in its place, what has become of a picture.
#pragma once

#include "face/pictures/bm_buffer.h"

extern "C" i32 Dfr_drvBMResultCallBack(const BmBufInfo *buf, BM_RESULT *result);

namespace dsp {

/** The result's head, with which a failure is complete. */
BM_RESULT bmResult(const BmBufInfo &buf, u32 code);

void sendBmFailure(const BmBufInfo &buf); // with the buffer's code

/** No model will come, or it has come. */
void endRegistration(const BM_REGISTRATION &registration);

} // namespace dsp
