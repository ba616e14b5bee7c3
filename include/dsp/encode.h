// Encoder and snapshot commands (group 0x8002). `chan` of SendCmdToDsp is the encoder channel, or
// the snapshot device.
#pragma once

#include <cstddef>

#include "dsp/dsp.h"

enum VENC_HOST_CMD : u32 {
    HOST_CMD_START_ENCODE = 0x80020001,
    HOST_CMD_STOP_ENCODE = 0x80020002,
    HOST_CMD_FORCE_IFRAME = 0x80020003,
    HOST_CMD_SET_ENCODE_PARAM = 0x80020004, // ENCODER_PARAM
    HOST_CMD_INSERT_USER_PIC = 0x80020005,
    HOST_CMD_SET_ENCODE_PRIV_PARAM = 0x80020006,

    HOST_CMD_START_SUB_ENCODE = 0x80021001,
    HOST_CMD_STOP_SUB_ENCODE = 0x80021002,
    HOST_CMD_FORCE_SUB_IFRAME = 0x80021003,
    HOST_CMD_SET_SUB_ENCODE_PARAM = 0x80021004,
    HOST_CMD_INSERT_SUB_USER_PIC = 0x80021005,
    HOST_CMD_SET_SUB_ENCODE_PRIV_PARAM = 0x80021006,

    HOST_CMD_START_THIRD_ENCODE = 0x80022001,
    HOST_CMD_STOP_THIRD_ENCODE = 0x80022002,
    HOST_CMD_FORCE_THIRD_IFRAME = 0x80022003,
    HOST_CMD_SET_THIRD_ENCODE_PARAM = 0x80022004,
    HOST_CMD_SET_THIRD_ENCODE_PRIV_PARAM = 0x80022006,

    HOST_CMD_START_FUSION_PIC = 0x80020007,
    HOST_CMD_STOP_FUSION_PIC = 0x80020008,
    HOST_CMD_START_USB_ENCODE = 0x8002000B,  // USB_ENC_POOL_PARA, which stays in use
    HOST_CMD_STOP_USB_ENCODE = 0x8002000C,   // the same
    HOST_CMD_SET_ENCODE_REGION = 0x8002300D, // of all streams

    HOST_CMD_JPEG_START = 0x80020100,
    HOST_CMD_JPEG_STOP = 0x80020101,
    HOST_CMD_JPEG_SET_PARAM = 0x80020102,
};

/** The rings of the USB camera's stream. The host clears both flags before it stops the stream. */
struct USB_ENC_POOL_PARA {
    u32 netEnable; // the host reads the network ring
    u32 recEnable;
    u32 resolution;
    NET_POOL_INFO netPool;
    REC_POOL_INFO recPool;
};
static_assert(offsetof(USB_ENC_POOL_PARA, netPool) == 12);
static_assert(offsetof(USB_ENC_POOL_PARA, recPool) == 92);
