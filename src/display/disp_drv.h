// Starts and stops display channels in their windows. Called by the host's commands.
#pragma once

#include "dsp/display.h"

extern "C" {
i32 Disp_drvStart(u32 voDev, DISP_START_PRM *prm);
i32 Disp_drvStop(u32 voDev, const DISP_STOP_PRM *prm);
}
