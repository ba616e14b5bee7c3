// The faces of the newest moment for display and streams, who read them with Dfr_askGetFacePrm.
#pragma once

#include "face/dfr_buffer.h"

/** Publishes the faces of a moment. Fills in their eye distances where the engine has none. */
extern "C" i32 Dfr_drvUpdateFacePrm(DfrBuffer *buf);

namespace dsp {

/** The camera whose faces count: the one that seeks them, by day the other one if need be. */
DFR_CAMERA leadingCamera(const DfrBuffer &buf);

} // namespace dsp
