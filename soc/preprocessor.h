// The picture pre-processor of the neural engine: NV12 into planes of blue, green and red.
#pragma once

#include "dsp/types.h"

/** One plane of the input or output. */
struct SOC_PREPROC_IO {
    u32 phyAddr;
    u32 word4; // 0
    u32 word8; // 1
    u16 width;
    u16 height;
    u32 format; // SocPreprocFormat
    u32 lineOffset;
    u32 reserved[2];
};
static_assert(sizeof(SOC_PREPROC_IO) == 32);

enum SocPreprocFormat : u32 { SOC_PREPROC_NV12 = 2, SOC_PREPROC_PLANAR = 3 };

/** The pre-processor's parameter block; only its own functions look inside. */
struct SOC_PREPROC_PARM {
    u32 words[64];
};
static_assert(sizeof(SOC_PREPROC_PARM) == 256);

constexpr u32 SOC_PREPROC_INPUT = 0;  // with planes 0 (luma) and 1 (chroma)
constexpr u32 SOC_PREPROC_OUTPUT = 1; // with planes 0 (red), 1 (green) and 2 (blue)

extern "C" {
i32 vendor_preproc_init_parm(void *parm);
/** `kind` is 0 for the input and 3 for the output. */
i32 vendor_preproc_set_io_parm(void *parm, const SOC_PREPROC_IO *io, u32 kind, u32 side, u32 plane);
i32 vendor_preproc_set_func_parm(void *parm, const u32 *word, u32 selector);
i32 vendor_preproc_init();
i32 vendor_preproc_run(void *parm, u32 flag);
i32 vendor_preproc_uninit();
}
