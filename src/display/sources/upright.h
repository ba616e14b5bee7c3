// Cameras may lie on their side; displays show upright pictures. Frame distribution turns them, on
// some boards before anybody crops them. Called by disp_dup_drv.
#pragma once

#include "capture/capt_geometry.h"
#include "vproc/dup_chan.h"

namespace dsp {

/** Asks an out channel for upright pictures of this size. */
i32 setUprightOutput(DUP_CHAN_HANDLE *handle, u32 width, u32 height);

} // namespace dsp
