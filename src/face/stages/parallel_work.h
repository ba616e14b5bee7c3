// The work on a moment's persons that goes on beside the engine's: pictures and liveness. Whoever
// tells a person to the host waits until both are done with him.
#pragma once

#include "face/dfr_buffer.h"

extern "C" {
/** All persons of the moment have that work ahead, or are done with it. `work` is a DFR_WORK. */
i32 Dfr_drvSetParallel(DfrBuffer *buf, u32 work);
i32 Dfr_drvClearParallel(DfrBuffer *buf, u32 work);
}

namespace dsp {

/** A moment in which nobody can be recognised still has one record. */
constexpr u32 recordCount(const DFR_MOMENT &moment)
{
    return moment.bmNum ? moment.bmNum : 1;
}

/** Passes the moment on to the work's thread. When its queue is full, the work is left out. */
void startWork(DfrBuffer &buf, DFR_WORK work);
void endWork(DfrBuffer &buf, DFR_WORK work, u32 person);
void awaitWork(DfrBuffer &buf, DFR_WORK work, u32 person);

} // namespace dsp
