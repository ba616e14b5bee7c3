// The SoC's capture unit and its sensors, one record for each camera: opens, configures and
// restarts their paths, lends their frames and reaches their registers. Called by the frame layer
// (vi_frame), which has checked the channel.
#pragma once

#include "board/memory.h"
#include "capture/vi_common.h"
#include "dsp/types.h"

/** How a channel captures; the frame layer keeps one for each channel. */
struct VI_CHN_ATTR {
    u32 chan;
    u32 width;
    u32 height;
    u32 fps;
    u32 wdrMode; // VI_WDR_LINEAR or VI_WDR_SHDR
};
static_assert(sizeof(VI_CHN_ATTR) == 20);

constexpr u32 VI_WDR_LINEAR = 0;
constexpr u32 VI_WDR_SHDR = 2; // two exposures for each picture

extern "C" {
i32 VI_ISIF_Init();
i32 VI_ISIF_Create(u32 chan, const VI_CHN_ATTR *attr);
i32 VI_ISIF_Delete(u32 chan);
i32 VI_ISIF_Start(u32 chan);
i32 VI_ISIF_Stop(u32 chan);
i32 VI_ISIF_StartSensor(u32 chan);
i32 VI_ISIF_StopSensor(u32 chan);
i32 VI_ISIF_IsSensorStart(u32 chan); // 1, 0, or -1 for an unknown channel
i32 VI_ISIF_SensorRestart(u32 chan);
i32 VI_ISIF_ReSetSensorReg(u32 chan);

i32 VI_ISIF_GetFrame(u32 chan, SOC_VIDEO_FRAME *frame); // waits up to a second
i32 VI_ISIF_PutFrame(u32 chan, SOC_VIDEO_FRAME *frame);
i32 VI_ISIF_SetDepth(u32 chan, u32 depth);
i32 VI_ISIF_GetPort(u32 chan, u32 *port);
i32 VI_ISIF_GetVedioCount(u32 chan, u64 *count);
i32 VI_ISIF_SetWDRMod(u32 chan, u32 wdrMode);
i32 VI_ISIF_SetMirror(u32 chan);

i32 VI_ISIF_LightLevelMap(u32 chan, u32 level, u32 *mapped);
i32 VI_ISIF_GetReg(u32 chan, u32 address, u32 count); // logs the values
i32 VI_ISIF_SetReg(u32 chan, u32 address, u32 value);
i32 VI_ISIF_PrintfLowPowerStatus();
i32 VI_ISIF_CatVcapFps();
i32 VI_ISIF_MMmpRaw(const SOC_VIDEO_FRAME *frame, u32 *address, u32 *size);
i32 VI_ISIF_MunmapRaw(u32 address, u32 size);
}
