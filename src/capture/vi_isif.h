// The SoC's capture unit and its sensors, one record for each camera: opens, configures and
// restarts their paths, lends their frames and reaches their registers. Called by the frame layer
// (vi_frame), which has checked the channel.
#pragma once

#include <atomic>

#include "capture/camera_abilities.h"
#include "dsp/types.h"
#include "soc/memory.h"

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

/** One camera's place in the capture unit. */
struct VI_ISIF_CHN_INFO {
    u32 chan;
    u32 controlPath;
    u32 controlId;
    u32 capturePath; // 0 until the channel is created
    u32 inputId;
    u32 outputId;
    u32 isRunning; // the path; it runs on while the sensor is in standby
    u32 width;
    u32 height;
    u32 fps;
    u32 wdrMode;
    u32 isFsinOpen; // the sensor's frame-sync input
    std::atomic<u32> started;
};

struct VI_ISIF_CTRL {
    u32 createdCount;
    u32 reserved;
    VI_ISIF_CHN_INFO chn[VI_CHN_MAX];
};

extern VI_ISIF_CTRL g_stViIsifCtrl;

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
i32 VI_ISIF_SetMirror(u32 chan); // kept for its name

i32 VI_ISIF_LightLevelMap(u32 chan, u32 level, u32 *mapped);
}
