// The enrolled faces, in memory that host, library and engine share.
#pragma once

#include "dsp/face.h"

extern "C" {
/** The first call makes the pool; each tells the host how to reach it. */
i32 DfrHal_BaseCnt(FACE_POOL_ACCESS *access);

// For the host's own writes. The engine searches with the same lock held.
i32 DfrHal_FacePoolLock();
i32 DfrHal_FacePoolUnlock();
/** Call it with the pool's address and the length up to the last model that was written. */
i32 DfrHal_FaceFlushCache(void *address, u32 length);

// Called with the lock held.
i32 DfrHal_FaceAddModel(const FACE_POOL_MODEL_REQ *request);
i32 DfrHal_FaceDelModel(const FACE_POOL_MODEL_REQ *request);
i32 DfrHal_FaceQueModel(const FACE_POOL_MODEL_REQ *request);

/** 0 for the address of the pool, else -1 and an error line. */
i32 DfrHal_FacePoolGet(const void *address);

u32 DfrHal_ModelCapacity(); // of the board
}

namespace dsp {

u32 poolSlots();

/** Whether a host has flushed the pool: from then on it is searched. */
bool isPoolEnabled();
/** Bytes that the last flush covered, of pool 0 or 1; 64: without a model. */
u32 flushedPoolLength(u32 pool);
/** Gives the new engine a pool that was flushed before there was one; else nothing. */
i32 registerFlushedPool();

} // namespace dsp
