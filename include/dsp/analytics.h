// Motion, scene-change and 2D-code commands (group 0x8009). `chan` of SendCmdToDsp is the camera.
#pragma once

#include "dsp/types.h"

enum VDA_HOST_CMD : u32 {
    HOST_CMD_MD_START = 0x80090001,
    HOST_CMD_MD_STOP = 0x80090002,
    HOST_CMD_MD_SET_PARAM = 0x80090003,
    HOST_CMD_CD_CTRL = 0x80090004,
    HOST_CMD_QR_START = 0x80090006, // on channel 1: only writes the searched pictures to files
    HOST_CMD_QR_STOP = 0x80090007,
};
