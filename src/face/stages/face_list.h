// The faces of the newest moment for display and streams, who read them with Dfr_askGetFacePrm.
#pragma once

#include "dsp/types.h"

struct DfrBuffer;

/** Publishes the faces of a moment. Fills in their eye distances where the engine has none. */
extern "C" i32 Dfr_drvUpdateFacePrm(DfrBuffer *buf);
