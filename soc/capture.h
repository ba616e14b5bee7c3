// The SoC's capture unit. Each camera has a control path and a capture path.
#pragma once

#include <cstddef>

#include "dsp/types.h"
#include "soc/memory.h"

/** Records of hd_videocap_set and hd_videocap_get. */
enum SOC_CAPTURE_PARAM : u32 {
    SOC_CAPTURE_LIMITS_PARAM = 1,     // control path, read: SOC_CAPTURE_LIMITS
    SOC_CAPTURE_STATUS_PARAM = 2,     // control path, read: SOC_CAPTURE_STATUS
    HD_VIDEOCAP_PARAM_DRV_CONFIG = 3, // control path: SOC_CAPTURE_DRIVER
    SOC_CAPTURE_EXTRA_PARAM = 7,      // capture path: SOC_CAPTURE_EXTRA
    HD_VIDEOCAP_PARAM_OUT = 8,        // capture path: SOC_CAPTURE_OUT
    HD_VIDEOCAP_PARAM_CTRL = 11,      // control path: SOC_CAPTURE_CTRL
    HD_VIDEOCAP_PARAM_IN = 12,        // capture path: SOC_CAPTURE_IN
};

struct SOC_CAPTURE_LIMITS {
    u32 width;
    u32 height;
};
static_assert(sizeof(SOC_CAPTURE_LIMITS) == 8);

struct SOC_CAPTURE_STATUS {
    u64 vdCount; // video syncs, one for each frame
};
static_assert(sizeof(SOC_CAPTURE_STATUS) == 8);

/** Which sensor driver serves the camera, and how the sensor is wired. */
struct SOC_CAPTURE_DRIVER {
    char name[32];
    u32 interfaceType; // 5
    u32 reserved36[4];
    u32 slave[3]; // 1, 0, 0 for a slave sensor
    u32 slaveMode;
    u32 pins[12];
    u32 reserved116[7];
    u32 shdrMap; // 0 with one exposure for each picture
};
static_assert(sizeof(SOC_CAPTURE_DRIVER) == 148);
static_assert(offsetof(SOC_CAPTURE_DRIVER, slave) == 52);
static_assert(offsetof(SOC_CAPTURE_DRIVER, pins) == 68);
static_assert(offsetof(SOC_CAPTURE_DRIVER, shdrMap) == 144);

struct SOC_CAPTURE_EXTRA {
    u32 words[13]; // zeros
};
static_assert(sizeof(SOC_CAPTURE_EXTRA) == 52);

struct SOC_CAPTURE_OUT {
    u32 width; // 0 × 0: as captured
    u32 height;
    u32 pixelFormat;
    u32 direction;
    u32 reserved;
    u32 depth; // frames that may be lent at once
};
static_assert(sizeof(SOC_CAPTURE_OUT) == 24);

constexpr u32 SOC_CAPTURE_VISIBLE = 0xB00;
constexpr u32 SOC_CAPTURE_INFRARED = 0x300;
constexpr u32 SOC_CAPTURE_SHDR = 0x1000;

struct SOC_CAPTURE_CTRL {
    u32 function;
    u32 reserved;
};
static_assert(sizeof(SOC_CAPTURE_CTRL) == 8);

struct SOC_CAPTURE_IN {
    u32 sensorMode; // 0xFFFFFFFF: chosen by the driver
    u16 frameRateDivisor;
    u16 frameRate;
    u32 width;
    u32 height;
    u32 pixelFormat;
    u32 exposures; // for each picture
};
static_assert(sizeof(SOC_CAPTURE_IN) == 24);

extern "C" {
i32 hd_videocap_open(u32 in, u32 out, u32 *path);
i32 hd_videocap_close(u32 path);
i32 hd_videocap_start(u32 path);
i32 hd_videocap_stop(u32 path);
i32 hd_videocap_set(u32 path, u32 parameter, const void *record);
i32 hd_videocap_get(u32 path, u32 parameter, void *record);
i32 hd_videocap_pull_out_buf(u32 path, SOC_VIDEO_FRAME *frame, i32 milliseconds);
i32 hd_videocap_release_out_buf(u32 path, const SOC_VIDEO_FRAME *frame);
i32 hd_videocap_bind(u32 output, u32 input);
i32 hd_videocap_unbind(u32 output);
i32 vendor_videocap_set(u32 path, u32 item, const u32 *value);
}
