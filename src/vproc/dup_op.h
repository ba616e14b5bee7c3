// The operations of every out channel's handle.
#pragma once

#include "vproc/dup_chan.h"

namespace dsp {

extern const BLIT_OPS dupBlitOps;

} // namespace dsp
