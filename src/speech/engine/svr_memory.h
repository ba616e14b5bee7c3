// One block of media memory for the speech engine, from which the framework's requests can be
// served in place of the common pools. Nobody does at present.
#pragma once

#include "system/neural_memory.h"

/** The block's owner. */
struct SVR_MEM_MANAGER {
    u32 reserved0[5];
    SAL_MUTEX *mutex;  // made with the block
    u32 featureOffset; // where memory space 0 lies in the block
};

extern "C" {
/** Takes the block, from the second memory chip if so wanted. */
i32 NT_SVR_InitMem(u32 size, u32 isSecondDdr, SVR_MEM_MANAGER *manager); // kept for its name
i32 NT_SVR_UninitMem();

/** Memory space 0 is one place for all requests, space 7 the whole block. Kept for its name. */
i32 svr_MemPoolSystemMallocCallback(void *handle, const SOC_MEMORY_TABLE *table,
                                    SOC_MEMORY_BUFFER *buffer);
/** Kept for its name. */
i32 svr_MemPoolSystemFreeCallback(void *handle, const SOC_MEMORY_TABLE *table,
                                  SOC_MEMORY_BUFFER *buffer);

u32 svr_getVa();
u32 svr_getPa();
u32 svr_getOffset(); // from physical to virtual addresses; kept for its name

u32 Svr_GetFeatureSize(); // that the block needs on this board; kept for its name
u32 Svr_GetMallocSize();  // kept for its name
}
