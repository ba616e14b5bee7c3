// Image-fusion commands (group 0x800C).
#pragma once

#include "dsp/types.h"

enum EIF_HOST_CMD : u32 {
    HOST_CMD_EIF_SET_PARAM = 0x800C0001,
};
