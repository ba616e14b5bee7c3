// Memory of the neural engine: the framework's callbacks, address conversion, engine areas.
#pragma once

#include "dsp/types.h"
#include "platform/mutex.h"
#include "soc/neural.h"

enum NT_MEM_AREA : u32 { NT_MEM_AREA_FACE = 0, NT_MEM_AREA_GENERAL = 1 };

struct NT_MEM_REQUEST {
    u32 size;
    u32 type; // NT_MEM_AREA
};

/** The usable part of an engine area, and the lock for its users. */
struct NT_MEM_RESULT {
    u8 *address;
    u8 *sameAddress;
    u32 size;
    u32 sameSize;
    u32 reserved;
    SAL_MUTEX *mutex;
};
static_assert(sizeof(NT_MEM_RESULT) == 24);

/** Answers of the callbacks, in the framework's own codes. */
constexpr i32 NT_MEM_NO_RECORD = i32(0x88001000);
constexpr i32 NT_MEM_WRONG_SPACE = i32(0x88001004);

extern "C" {
/** 0 when the address is not in media memory. */
u32 NT_MEM_GetPhyAddr(const void *virAddr);

/** Takes an engine area, from the second memory chip when `pDdr` is given. Kept for its name. */
i32 NT_MEM_InitMem(const NT_MEM_REQUEST *pReq, const void *pDdr, NT_MEM_RESULT *pOut);
i32 NT_MEM_UninitMem(u32 type); // kept for its name

/** All memory of the engines; on some boards it lies in the second chip. */
i32 MemPoolSystemMallocCallback(void *handle, const SOC_MEMORY_TABLE *table,
                                SOC_MEMORY_BUFFER *buffer);
i32 MemPoolSystemFreeCallback(void *handle, const SOC_MEMORY_TABLE *table,
                              SOC_MEMORY_BUFFER *buffer);

/** Writes a hex dump to the log. */
void debug_dumpmem(const void *addr, u32 len); // kept for its name
i32 NT_CNN_IPC_LINUX_Call();                   // kept for its name
}
