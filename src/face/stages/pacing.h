// When the next moment begins, and what moments have cost. Picture modelling takes part in the
// schedule, so that live faces keep their pace.
#pragma once

#include "face/dfr_buffer.h"

extern "C" {
void *Dfr_drvStatusThread(void *);

/** Passes a moment on to a callback thread, with `person` to Cb1vNThQue; counts its times. */
i32 Dfr_drvCbBufferTrans(SAL_QUE *que, DfrBuffer *buf, u32 person);
/** Counts a sent result: 0 faces, 1 a person. */
i32 Dfr_drvUpdateInfo(u32 kind, DfrBuffer *buf, u32 person);

i32 Dfr_drvBmIntervalCalc(u64 *interval); // left alone while live faces have precedence
i32 Dfr_drvBmCntIncrease();
}
