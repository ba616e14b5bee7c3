// Image-fusion commands (group 0x800C).
#pragma once

#include "dsp/types.h"

enum EIF_HOST_CMD : u32 {
    HOST_CMD_EIF_SET_PARAM = 0x800C0001, // EIF_SET_PARAM
};

/** In the dark, streams and displays then show the pictures of both cameras as one. */
struct EIF_SET_PARAM {
    u32 enable; // 1; any other value shows the live pictures again
    u32 value;  // without effect
};
static_assert(sizeof(EIF_SET_PARAM) == 8);
