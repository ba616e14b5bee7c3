// The enrolled faces, in memory that host, library and engine share.
#pragma once

#include "dsp/face.h"

extern "C" {
i32 DfrHal_BaseCnt(FACE_POOL_ACCESS *access);
i32 DfrHal_FaceAddModel(const FACE_POOL_MODEL_REQ *request);
i32 DfrHal_FaceDelModel(const FACE_POOL_MODEL_REQ *request);
i32 DfrHal_FaceQueModel(const FACE_POOL_MODEL_REQ *request);
u32 DfrHal_ModelCapacity(); // of the board
}

namespace dsp {

/** Whether a host has flushed the pool: from then on it is searched. */
bool isPoolEnabled();
/** Bytes that the last flush covered, of pool 0 or 1; 64: without a model. */
u32 flushedPoolLength(u32 pool);
/** Gives the new engine a pool that was flushed before there was one; else nothing. */
i32 registerFlushedPool();

} // namespace dsp
