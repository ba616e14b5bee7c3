// A still picture of the host in place of a channel's source.
#pragma once

#include "dsp/display.h"

extern "C" {
i32 Disp_drvSetNoSignalDisp(u32 voDev, u32 modId, const DISP_NOSIGNAL_PRM *prm);
}
