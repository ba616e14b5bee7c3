// The SoC's video output.
#pragma once

#include "dsp/dsp.h"

/** A display device, as far as others ask for it. */
struct DISP_HAL_DEV_PRM {
    u32 fbPhyAddr; // of the memory behind /dev/fb0; 0 without a framebuffer layer
};

extern "C" {
extern DISP_HAL_DEV_PRM g_stDispHalDev[DSP_MAX_DISP];

i32 Disp_halGetFbPhyAddr(u32 voDev, u32 *phyAddr);
}
