// The one door of the capture driver to video input: brings up the cameras and their ISP and sends
// each request to the capture path, the ISP or both.
#pragma once

#include "capture/vi_isif.h"
#include "platform/frame.h"

extern "C" {
i32 VI_FRAME_Init();
i32 VI_FRAME_Create(u32 chan, const VI_CHN_ATTR *attr);
i32 VI_FRAME_Delete(u32 chan);
i32 VI_FRAME_Start(u32 chan);
i32 VI_FRAME_Stop(u32 chan);
i32 VI_FRAME_StartSensor(u32 chan);
i32 VI_FRAME_StopSensor(u32 chan);
i32 VI_FRAME_SensorRestart(u32 chan);
i32 VI_FRAME_IsSensorNoSignal(u32 chan); // 1 when no picture came since the last call, else 0 or -1
i32 VI_FRAME_IspCreate();

i32 VI_FRAME_GetPort(u32 chan, u32 *port);
i32 VI_FRAME_GetFrame(u32 chan, SAL_FRAME_BUF *frame); // fills the attached SoC record
i32 VI_FRAME_PutFrame(u32 chan, SAL_FRAME_BUF *frame);
i32 VI_FRAME_SetPullOut(u32 chan, u32 depth);
i32 VI_FRAME_SetWDRMod(u32 chan, u32 mode); // 1 two exposures per picture, else one

i32 VI_FRAME_GetIspPrm(u32 chan, u32 key, u32 *value);
i32 VI_FRAME_SetIspPrm(u32 chan, u32 key, u32 value);
i32 VI_FRAME_SetLightLevel(u32 chan, u32 level);
i32 VI_FRAME_GetLightLevel(u32 chan);
}
