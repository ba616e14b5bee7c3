// What only the OS02K10 sensor has: mirror, frame-sync input, and a motion detector on the sensor
// itself. Called through the sensors' table, and by start-up and motion detection.
#pragma once

#include "dsp/types.h"

constexpr u32 VI_OS02K10_MD_LEVELS = 7;

extern "C" {
i32 VI_OS02K10_SetMirror(u32 chan, u32 mirrorType);
i32 VI_OS02K10_FsinOpen(u32 chan);
i32 VI_OS02K10_FsinClose(u32 chan); // kept for its name

i32 VI_OS02K10_Init();
i32 VI_OS02K10_MdSetPrm(u32 chan);
i32 VI_OS02K10_MdUpdateModel(u32 averageGain);
i32 VI_OS02K10_MdUpdateSen();
i32 VI_OS02K10_MdSetSen(u32 chan, u32 sensitivity);
i32 VI_OS02K10_MdReSetSen(u32 chan);
i32 VI_OS02K10_ResetSensorReg(u32 chan);          // kept for its name
i32 VI_OS02K10_MdSetLevel(u32 device, u32 level); // 0 to 6
/** One motion word of 16 bits, 0 for none; `chan` is written only with a motion. */
i32 VI_OS02K10_MdGetResult(u32 *result, u32 *chan);
}
