// Memory for the pictures that the engine reads.
#pragma once

#include "dsp/types.h"

/** A private memory region of the engine. No board sets one up: nothing can be taken from it. */
struct DFR_MEM_REGION {
    u8 *base;
    u8 *cursor;
    u32 freeSize;
    u32 bufLen;
    u32 allocCnt;
};

extern "C" {
void *DfrHal_PhyBufGetVir(u32 size);          // NULL when there is no room
i32 DfrHal_PhyBufPutVir(const void *virAddr); // only counted; kept for its name

/** Room for a picture of 960 × 960. */
i32 DfrHal_CreateImageYuvBuff(void **virAddr, u32 *phyAddr); // kept for its name
}

namespace dsp {

DFR_MEM_REGION engineRegion(); // as it is now

} // namespace dsp
