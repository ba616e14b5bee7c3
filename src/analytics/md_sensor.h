// Motion detection by the sensor itself. No board is set to it.
#pragma once

#include "dsp/analytics.h"

/** What MD_RET_PRM tells about the source of a motion. */
enum MD_RET_TYPE : u32 { MD_RET_NONE, MD_RET_K10, MD_RET_SMD, MD_RET_MD = 4 };

extern "C" {
i32 Md_drvIsUsedMtd(); // not 0: host and shell reach the sensor in place of the motion library

// Start and stop hold for both cameras.
i32 SensorMd_drvStart(u32 chan);
i32 SensorMd_drvStop(u32 chan);
i32 SensorMd_drvSetPrm(u32 chan, const MD_PARAM *prm);

i32 SensorMd_drvSetRetType(u32 type); // MD_RET_TYPE
}
