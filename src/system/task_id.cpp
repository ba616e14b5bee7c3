// Task ids: callers keep module and channel below 256.
#include "system/task_id.h"

DSP_TSK_ID System_commonMakeTskID(u32 module, u32 channel)
{
    return 0xAB000000 | module << 16 | channel << 8;
}

DSP_TSK_ID System_commonMakeTskOutID(DSP_TSK_ID id, u32 output)
{
    return id | output;
}

u32 System_commonGetModID(DSP_TSK_ID id)
{
    return id >> 16 & 0xFF;
}

u32 System_commonGetModChn(DSP_TSK_ID id)
{
    return id >> 8 & 0xFF;
}

u32 System_commonGetModSubChn(DSP_TSK_ID id)
{
    return id & 0xFF;
}
