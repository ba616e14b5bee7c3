// The USB camera's stream, whose rings come with its start command.
#pragma once

#include "dsp/encode.h"

extern "C" {
i32 Venc_CmdStartUsb(u32 dev, u32 stream, USB_ENC_POOL_PARA *prm);
i32 Venc_CmdStopUsb(u32 dev, u32 stream, USB_ENC_POOL_PARA *prm);
}
