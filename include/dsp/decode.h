// Commands for streams that the host sends (group 0x8003). `chan` of SendCmdToDsp is the decode
// channel.
#pragma once

#include "dsp/types.h"

enum VDEC_HOST_CMD : u32 {
    HOST_CMD_DEC_START = 0x80030001,
    HOST_CMD_DEC_STOP = 0x80030002,
    HOST_CMD_DEC_TRANS_PACK = 0x80030006,
    HOST_CMD_DEC_ATTRI = 0x80030007,
    HOST_CMD_DEC_JPEG = 0x80030008,
    HOST_CMD_DEC_TRANS_TO_ENC = 0x80030009,
    HOST_CMD_DEC_STREAM_TYPE = 0x8003000C,
};
