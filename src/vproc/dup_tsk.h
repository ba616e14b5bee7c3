// Start of frame distribution: an object for each camera, whose pictures it gives to many
// consumers. They hold a channel of it: dup_chan.h.
#pragma once

#include "system/task_id.h"

struct DUP_CHAN_HANDLE;

extern "C" {
/** Creates each camera's capture object and the distribution of its pictures. */
i32 DUP_tskInit();
i32 DUP_moduleCreate(u32 idx);

// An object from outside: by its task id, which is 0 while there is none.
DSP_TSK_ID DUP_moduleGetHandle(u32 idx);
i32 DUP_moduleDelete(DSP_TSK_ID id); // as Dup_drvDelete; kept for its name

/**
 * Two rows of ten places, in which modules can leave channels for one another, each under a key of
 * its own other than 0. They stay for good: so must the channels.
 */
i32 DUP_tskSetDupHandle(u32 row, u32 key, DUP_CHAN_HANDLE *handle);   // kept for its name
i32 DUP_tskGetDupHandle(u32 row, u32 key, DUP_CHAN_HANDLE **pHandle); // kept for its name
void DUP_tskPrintDupHandle();                                         // kept for its name

/** 1 left and right, 2 top and bottom, 3 both; a failure is only logged. */
i32 DUP_setInMirror(u32 idx, u32 mirror);
}
