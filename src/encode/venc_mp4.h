// A stream's MP4 recording, while the debug shell has it switched on. Its index is written when it
// ends.
#pragma once

#include "pack/mux.h"

struct VENC_CHN;

extern "C" {
/** Ends a recording that was switched off; with `finish` 1 also one that is still on. */
i32 Venc_drvBackOut(VENC_CHN *chn, u32 finish);
}

namespace dsp {

/** Adds a described frame to the recording, which begins with a key frame. */
i32 packMp4(VENC_CHN &chn, MUX_IN_DATA_BUFF &in);

} // namespace dsp
