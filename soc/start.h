// Start-up of the SoC's units; each call notes that it ran.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 hd_videocap_init();
i32 hd_videoproc_init();
i32 hd_videoproc_uninit();
i32 hd_videoenc_init();
i32 hd_videoout_init();
i32 hd_gfx_init();
i32 hd_videodec_init();
i32 hd_audioout_init();
i32 hd_audiocap_init();
}
