// What each camera channel is and may do, decided once at start-up from the board type. Video
// input, lights, fusion and the face module ask here instead of asking for the board.
#pragma once

#include "dsp/types.h"

/** Camera channels that video input keeps records for. */
constexpr u32 VI_CHN_MAX = 3;

enum VI_ABILITY : u32 {
    VI_SENSOR_ID, // VI_SENSOR
    VI_MODE_TYPE, // VI_MODE
    VI_MAX_WIDTH, // capture size
    VI_MAX_HEIGHT,
    VI_MIRROR_TYPE,          // 0 as it is, or VI_MIRROR_BOTH
    VI_IS_SUPPORT_FSIN,      // the fill light runs from the sensor's frame-sync input
    VI_IS_MASTER,            // 0: the sensor is the slave of the other one
    VI_ISP_TYPE,             // VI_ISP_KIND
    VI_ISP_LINEAR_LOCAL_DIR, // tuning files as installed, 256 bytes each
    VI_ISP_SHDR_LOCAL_DIR,
    VI_ISP_HG_LOCAL_DIR,
    VI_ISP_LINEAR_READ_DIR, // the paths where the ISP looks for them, 256 bytes each
    VI_ISP_SHDR_READ_DIR,
    VI_ISP_HG_READ_DIR,
    VI_AF_TYPE, // never set
    VI_IS_SUPPORT_SHDR,
    VI_IS_SUPPORT_SMART_IR,
    VI_IS_SUPPORT_SHUT_NODE, // the channel's longest exposure is managed by vi_isp
    VI_IS_SUPPORT_EIF,       // takes part in image fusion
    VI_USE_ISP_DAY_NIGHT,    // 0: day and night are decided by vi_isp
    VI_ISP_DAY2NIGHT_GAIN,
    VI_ISP_NIGHT2DAY_GAIN,
    VI_ABILITY_MAX,
};

enum VI_SENSOR : u32 {
    VI_SENSOR_IMX307 = 51,
    VI_SENSOR_OS02D10 = 103,
    VI_SENSOR_OS02K10 = 105,
    VI_SENSOR_OS02H10 = 109,
    VI_SENSOR_OS05A20 = 114,
};

constexpr u32 VI_MIRROR_BOTH = 2; // left and right, top and bottom

enum VI_MODE : u32 {
    VI_MODE_VISIBLE,
    VI_MODE_INFRARED,
    VI_MODE_FIVE_MEGAPIXEL,
    VI_MODE_USB_CAMERA
};

enum VI_ISP_KIND : u32 { VI_ISP_PLATFORM, VI_ISP_PRIVATE };

enum VI_DATA_TYPE : u32 { VI_DATA_INT, VI_DATA_FLOAT, VI_DATA_BYTES, VI_DATA_STRING };

constexpr u32 VI_PATH_SIZE = 256;

/** One stored value. */
struct VI_ABILITY_INFO {
    void *data;
    u32 dataSize;
    u32 dataType; // VI_DATA_TYPE
    const char *name;
    u32 isSet;
};
static_assert(sizeof(VI_ABILITY_INFO) == 20);

extern "C" {
i32 VI_COMMON_Init();
i32 VI_COMMON_SetAbility(u32 chan, u32 id, const void *data, u32 size, u32 type);
/** Stores a copy in the entry, whose type is set; only a number can replace a value. */
i32 VI_COMMON_Bind(const void *data, u32 size, const char *name, VI_ABILITY_INFO *entry);
/** The buffer holds 4 bytes for numbers, VI_PATH_SIZE for paths. */
i32 VI_COMMON_GetAbility(u32 chan, u32 id, void *buf, u32 *len);
u32 VI_COMMON_GetChanMaxNum();
i32 VI_COMMON_PrintAbility();
/** 1 on boards fitted with the OS02H10, as the sensor driver reports it. */
i32 VI_COMMON_GetSensorType();
i32 VI_COMMON_IspCfgDirInit();
i32 VI_COMMON_SensorInit();

// --- By the board type, read afresh with every call ----------------------------------------------

u32 BoardTypeParse_SensorMipi();    // the lane mode: how the sensors' data and clocks are wired
u32 BoardTypeParse_FsinIsSupport(); // dsp::InfraredLight
i32 BoardTypeParse_SetViPrm();      // sets the capture rotation
i32 BoardTypeParse_SetAfType();     // tells the ISP the lens types
}

namespace dsp {

/** How a board drives its infrared light. */
enum InfraredLight : u32 { PWM, FRAME_SYNC, PWM_WITH_FREQUENCY };

/** Whether a board that is built with either of two kinds of sensors has the less usual one. */
bool hasAlternativeSensors();

/** A number from the store, or `fallback` where the ability is not set. */
u32 viAbility(u32 chan, VI_ABILITY id, u32 fallback = 0);

} // namespace dsp
