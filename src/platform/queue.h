// Bounded queue of words (addresses, indexes) between threads. It never holds a value twice.
#pragma once

#include "dsp/types.h"

struct SAL_QUE;

constexpr u32 SAL_NO_WAIT = 0;
constexpr u32 SAL_WAIT_FOREVER = 0xFFFFFFFF;

extern "C" {
i32 SAL_queCreate(SAL_QUE **queue, u32 maxElems);
i32 SAL_queDelete(SAL_QUE *queue);
i32 SAL_quePut(SAL_QUE *queue, u32 value, u32 timeout);  // -1 full, -2 time-out
i32 SAL_queGet(SAL_QUE *queue, u32 *value, u32 timeout); // -1 empty, -2 time-out
u32 SAL_queGetCount(SAL_QUE *queue);
u32 SAL_queIsEmpty(SAL_QUE *queue); // kept for its name
}
