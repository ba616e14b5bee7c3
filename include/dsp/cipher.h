// Stream-encryption commands (group 0x800E). `chan` of SendCmdToDsp is the encryption channel.
#pragma once

#include "dsp/types.h"

enum CIPHER_HOST_CMD : u32 {
    HOST_CMD_AES_CONFIG = 0x800E0001,
    HOST_CMD_AES_START = 0x800E0002,
    HOST_CMD_AES_STOP = 0x800E0003,
    // The same three under other codes.
    HOST_CMD_AES_CONFIG_2 = 0x800E0004,
    HOST_CMD_AES_START_2 = 0x800E0005,
    HOST_CMD_AES_STOP_2 = 0x800E0006,
};
