// The two image processors of the board: the SoC's own (vendor_isp_*), which also reaches the
// sensors' registers, and the closed tuning library (ISP_*).
#pragma once

#include <cstddef>

#include "dsp/types.h"

// --- Sensors, through the SoC's image processor --------------------------------------------------

enum SOC_ISP_COMMON_ITEM : u32 {
    ISPT_ITEM_SENSOR_REG = 8,     // SOC_SENSOR_REG
    ISPT_ITEM_WAIT_VD = 32,       // SOC_SENSOR_SYNC; returns with the channel's next frame
    ISPT_ITEM_SENSOR_SLEEP = 45,  // the channel
    ISPT_ITEM_SENSOR_WAKEUP = 46, // the channel
};

struct SOC_SENSOR_REG {
    u32 channel;
    u32 address; // 16 bits
    u32 value;   // one byte
};
static_assert(sizeof(SOC_SENSOR_REG) == 12);

struct SOC_SENSOR_SYNC {
    u32 channel;
    u32 reserved[2];
};
static_assert(sizeof(SOC_SENSOR_SYNC) == 12);

// --- The SoC's image processor -------------------------------------------------------------------

enum SOC_ISP_IQ_ITEM : u32 {
    SOC_IQ_CFG_FILE = 2, // SOC_ISP_CFG_FILE
    SOC_IQ_MODE = 10,    // the others: SOC_ISP_VALUE
    SOC_IQ_SHARPNESS = 11,
    SOC_IQ_SATURATION = 12,
    SOC_IQ_CONTRAST = 13,
    SOC_IQ_BRIGHTNESS = 14,
};

enum SOC_ISP_AE_ITEM : u32 {
    SOC_AE_CFG_FILE = 2, // SOC_ISP_CFG_FILE
    SOC_AE_FREQUENCY = 12,
    SOC_AE_MODE = 13,
    SOC_AE_LONGEST_EXPOSURE = 44, // SOC_ISP_EXPOSURE
};

enum SOC_ISP_AWB_ITEM : u32 {
    SOC_AWB_CFG_FILE = 2, // SOC_ISP_CFG_FILE
    SOC_AWB_MODE = 10,
};

struct SOC_ISP_CFG_FILE {
    u32 channel;
    char path[256];
};
static_assert(sizeof(SOC_ISP_CFG_FILE) == 260);

struct SOC_ISP_VALUE {
    u32 channel;
    u32 value;
};
static_assert(sizeof(SOC_ISP_VALUE) == 8);

struct SOC_ISP_EXPOSURE {
    u32 channel;
    u32 longest; // microseconds
    u32 reserved;
};
static_assert(sizeof(SOC_ISP_EXPOSURE) == 12);

// --- The tuning library --------------------------------------------------------------------------

/** Numbered settings of a channel. A value is one word unless it says otherwise. */
enum ISP_KEY : u32 {
    ISP_ENABLE_I = 1,
    ISP_AE_EN_I = 32,
    ISP_BRIGHTNESS_I = 33,
    ISP_LEVEL_35_I = 35,
    ISP_AE_SHUT_SLOWEST_I = 36, // longest exposure, microseconds
    ISP_AE_SHUT_FASTEST_I = 37,
    ISP_AE_GAIN_MAX_LEVEL_I = 39,
    ISP_AE_GAIN_I = 42,   // read: the sensor's gain
    ISP_DAY_STATE_I = 45, // read: 1 day, 0 night
    ISP_LEVEL_46_I = 46,
    ISP_DAY_STATUS_I = 56, // read: as ISP_DAY_STATE_I
    ISP_SHUT_SUB_NODE_EN_I = 62,
    ISP_SHUT_SUB_NODE_I = 63,
    ISP_AWB_EN_I = 80,
    ISP_AWB_MODE_I = 82,
    ISP_AWB_GAINS_I = 83, // ISP_AWB_GAINS
    ISP_SATURATION_I = 84,
    ISP_DAY_NIGHT_MODE_I = 87, // 0 day, 1 night
    ISP_CONTRAST_I = 144,
    ISP_SHARPNESS_I = 145,
    ISP_LEVEL_146_I = 146,
    ISP_LEVEL_148_I = 148,
    ISP_LEVEL_149_I = 149,
    ISP_WDR_MODE_I = 150,
    ISP_PROFILE_I = 152,   // ISP_PROFILE
    ISP_SMART_IR_I = 159,  // ISP_SMART_IR
    ISP_SET_END_I = 192,   // written last of a whole set
    ISP_FACE_LUMA_I = 242, // ISP_FACE_LUMA
    ISP_FACE_AE_EN_I = 243,
    ISP_FACE_AE_LEVEL_I = 244,
    ISP_FACE_AE_245_I = 245,
    ISP_FACE_AE_246_I = 246,
    ISP_HG_STATUS_I = 400, // fusion: 0 not wanted, 2 wanted
    ISP_HG_MODE_I = 401,
    ISP_AF_TYPE_I = 4095, // the lens; kept by the caller, unknown to the library
};

struct ISP_AWB_GAINS {
    u32 red;
    u32 green;
    u32 blue;
};
static_assert(sizeof(ISP_AWB_GAINS) == 12);

/** Five levels: one set for faces, others for 2D codes and for focusing. */
struct ISP_PROFILE {
    u32 levels[5];
};
static_assert(sizeof(ISP_PROFILE) == 20);

struct ISP_SMART_IR {
    u8 isOff;
    u8 byte1; // 1
    u8 level; // 100 when on
    u8 bytes3[4];
    u8 byte7; // 1 when on, as the next
    u8 byte8;
    u8 bytes9[6];
};
static_assert(sizeof(ISP_SMART_IR) == 15);

struct ISP_FACE_LUMA {
    u32 luma;
    u32 mode; // 5
    u32 reserved[62];
};
static_assert(sizeof(ISP_FACE_LUMA) == 256);

/** The longest value that a key takes or gives. */
constexpr u32 ISP_VALUE_MAX = sizeof(ISP_FACE_LUMA);

struct ISP_VERSION {
    u8 main;
    u8 sub;
    u8 revision;
    char date[129];
    u32 build;
};
static_assert(sizeof(ISP_VERSION) == 136);

struct ISP_CREATE_ATTR {
    u32 sensorId;
    void *buffer;
    u32 bufferSize; // written by ISP_GetMemSize
    u32 position;   // in the list of channels
    u32 width;
    u32 height;
    u32 reserved24[2];
    u32 afType;
    u32 reserved36[5];
    u32 channelCount;
};
static_assert(sizeof(ISP_CREATE_ATTR) == 60);
static_assert(offsetof(ISP_CREATE_ATTR, afType) == 32);
static_assert(offsetof(ISP_CREATE_ATTR, channelCount) == 56);

struct ISP_CREATE_PARAM {
    ISP_CREATE_ATTR *first; // of the first channel
    u32 reserved;
};
static_assert(sizeof(ISP_CREATE_PARAM) == 8);

struct ISP_LVDS_ATTR {
    u32 position;
    u32 width;
    u32 height;
    u32 wdrMode;   // 0 linear, 2 SHDR
    u32 frameRate; // frames per second × 256
};
static_assert(sizeof(ISP_LVDS_ATTR) == 20);

constexpr u32 ISP_LVDS_SCRATCH_SIZE = 512;

extern "C" {
i32 vendor_isp_init();
i32 vendor_isp_get_common(u32 item, void *record);
i32 vendor_isp_set_common(u32 item, const void *record);
i32 vendor_isp_get_iq(u32 item, void *record);
i32 vendor_isp_set_iq(u32 item, const void *record);
i32 vendor_isp_set_ae(u32 item, const void *record);
i32 vendor_isp_set_awb(u32 item, const void *record);

i32 ISP_GetVersion(ISP_VERSION *version);
i32 ISP_PreInit(u32 reserved, u32 sensorId);
i32 ISP_GetMemSize(ISP_CREATE_PARAM *create);
i32 ISP_GetLVDSAttr(u32 position, ISP_LVDS_ATTR *attr, void *scratch);
i32 ISP_Create(ISP_CREATE_PARAM *create, void **handle);
i32 ISP_SetKeyParam(u32 channel, void *handle, u32 key, const void *value);
i32 ISP_GetKeyParam(u32 channel, void *handle, u32 key, void *value);
}
