// The image processors behind the camera channels: their creation, and the whole set of picture
// parameters that a channel gets then and with every WDR switch. For vi_frame and vi_isif.
#pragma once

#include <pthread.h>

#include <cstddef>

#include "capture/vi_isif.h"
#include "platform/mutex.h"
#include "soc/isp.h"

constexpr u32 VI_ISP_GAIN_SAMPLES = 10;

/** One channel's settings. The tuning library reads the create attributes in place. */
struct VI_ISP_CHN_INFO {
    u32 sensorId;
    u32 afType;
    void *handle; // of the tuning library, the same in every channel
    u32 reserved12;
    ISP_CREATE_ATTR create;
    u32 reserved76[45];
    ISP_LVDS_ATTR lvds; // its WDR mode is the channel's
    u32 brightness;
    u32 longestExposure; // microseconds
    u32 saturation;
    u32 contrast;
    u32 sharpness;
    u32 level46;
    u32 faceAeLevel;
    u32 gainLimit;
    u32 awbMode; // 0 none, 1 and 2 automatic, 3 manual
    u32 dayNightMode;
    float exposureFactor; // of one frame period: 1, 0.5 or 0.25
    u32 isShutNodeSupported;
    u32 isSubNodeOn;
    u32 hasShdrTuning;
    u32 isGainWatched;
    u32 hasHgTuning;
    u32 usesIspDayNight;
    u32 isDay;
    u32 reserved348;
    u32 dayToNightGain;
    u32 nightToDayGain;
    u32 holdTime; // milliseconds between two exposure switches
    u32 reserved364;
    u64 lastSwitch; // milliseconds
    SAL_MUTEX *lock;
    u32 isExposureSwitched; // by the status thread, in SHDR mode
    i32 averageGain;
    u32 sampleCount;
    u32 gainSamples[VI_ISP_GAIN_SAMPLES]; // oldest first
    VI_CHN_ATTR attr;
    u32 reserved452;
};
static_assert(sizeof(VI_ISP_CHN_INFO) == 456);
static_assert(offsetof(VI_ISP_CHN_INFO, lvds) == 256);
static_assert(offsetof(VI_ISP_CHN_INFO, lastSwitch) == 368);

/** The channels that one of the two image processors is created for. */
struct VI_ISP_LIST {
    u32 count;
    VI_CHN_ATTR chn[VI_CHN_MAX];
};

struct VI_ISP_CTRL {
    u32 chanNum; // channels created so far
    u32 isPrivateCreated;
    u32 isPlatformCreated;
    pthread_t statusThread;
    VI_ISP_CHN_INFO chn[VI_CHN_MAX];
};

extern VI_ISP_CTRL g_stViIspCtrl;

extern "C" {
i32 VI_ISP_Init();
i32 VI_ISP_PrivateCreate(const VI_ISP_LIST *list);
i32 VI_ISP_PlatformCreate(const VI_ISP_LIST *list);
i32 VI_ISP_SetWDRMod(u32 chan, u32 wdrMode);
i32 VI_ISP_GetIspChanInfo(VI_ISP_CHN_INFO *info, u32 chan);
void *VI_ISP_MemAlloc(u32 size); // aligned to 32 bytes
}

namespace dsp {

constexpr ISP_PROFILE normalProfile = {6, 25, 0, 50, 100};

/** The tuning library's instance behind a channel; NULL without one. */
inline void *ispHandle(u32 chan)
{
    return chan < VI_CHN_MAX ? g_stViIspCtrl.chn[chan].handle : nullptr;
}

/** Writes one key of one word; answers the library's status, as the next. */
inline i32 setIspKey(u32 chan, u32 key, u32 value)
{
    return ISP_SetKeyParam(chan, ispHandle(chan), key, &value);
}

inline i32 getIspKey(u32 chan, u32 key, u32 *value)
{
    return ISP_GetKeyParam(chan, ispHandle(chan), key, value);
}

/** Whether the channel has its image processor; a refusal is logged. */
bool isIspCreated(u32 chan);

/** The longest exposure, in microseconds, for a fraction of one frame period. */
u32 exposureTime(float factor);

} // namespace dsp
