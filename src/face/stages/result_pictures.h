// Pictures that hosts and developers ask for: some go with a person's record, some become files.
#pragma once

#include "dsp/types.h"

struct DfrBuffer;

extern "C" {
/** Writes the pictures that the engine is about to get, while the debug shell wants them. */
void Dfr_drvSaveYuv(const DfrBuffer *buf);

/** Adds the pictures to a person's record, which go with it to the host; writes files likewise. */
i32 Dfr_drvSaveFrame(DfrBuffer *buf, u32 person);
}
