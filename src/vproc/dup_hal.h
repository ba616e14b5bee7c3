// The device of the SoC's video-processing unit behind each object of frame distribution: brought
// up once, bound to a camera or to another object, with ten out channels. What a channel shows and
// lends: dup_hal_chn.h.
#pragma once

#include <atomic>

#include "platform/minute_report.h"
#include "soc/memory.h"
#include "system/capabilities.h"
#include "vproc/dup_chan.h"

constexpr u32 DUP_MAX_CHN = 10;
constexpr u32 DUP_FIRST_EXTENDED = 5; // the channels from here on show the pictures of channel 0
constexpr u32 DUP_FRAME_SLOTS = 5;    // pictures that a channel can lend at once

struct DUP_HAL_CHN {
    u32 outId;
    u32 path;
    u32 started;
    std::atomic<u32> usedMask;    // slots whose pictures are lent
    std::atomic<u32> refusedMask; // those of them that the unit has not taken back yet
    std::atomic<u64> silentSince; // 0, or when its pictures stopped coming, in milliseconds
    SOC_VIDEO_FRAME frames[DUP_FRAME_SLOTS];
};

struct DUP_HAL_MOD_PRM {
    u32 isRear; // fed by another object, not by a camera
    u32 isp;    // behind which the camera's pictures come
    u32 devIdx;
    u32 controlId;
    u32 controlPath;
    u32 inputId;
    dsp::MinuteReport silence; // of any channel
    DUP_HAL_CHN chn[DUP_MAX_CHN];
};

struct DUP_HAL_MODULE {
    u32 objIdx;
    DUP_HAL_MOD_PRM *prm; // NULL before creation
};

struct DUP_HAL_CREATE_PRM {
    u32 width; // of the camera's pictures
    u32 height;
    u32 port;          // the output that they come from
    u32 isFromDecoder; // those of a USB camera
};

struct DUP_HAL_REAR_PRM {
    u32 width; // after the turn
    u32 height;
    u32 rotation; // quarter turns
};

extern "C" {
/** An object that a camera feeds. */
i32 Dup_halCreateMod(u32 idx, DUP_HAL_MODULE *hal, const DUP_HAL_CREATE_PRM *create);
/** An object that takes the turned pictures of another one's channel. */
i32 Dup_halCreateModAndBind(u32 idx, DUP_HAL_MODULE *hal, DUP_HAL_MODULE *srcHal, u32 srcOutChn,
                            const DUP_HAL_REAR_PRM *create);
i32 Dup_halDeleteMod(DUP_HAL_MODULE *hal); // the device stays open

i32 Dup_halGetVprocPath(const DUP_HAL_MODULE *hal, u32 ch); // -1 for an unknown channel
i32 Dup_halGetVprocOut(const DUP_HAL_MODULE *hal, u32 ch);  // kept for its name

/** `port` is the out channel for DUP_BIND_OUTPUT, the device's input id for DUP_BIND_INPUT. */
i32 Dup_halBindChn(DUP_HAL_MODULE *hal, u32 port, const DUP_BIND_PRM *prm);
i32 Dup_halUnbindChn(DUP_HAL_MODULE *hal, u32 port, const DUP_BIND_PRM *prm);

i32 Dup_halSetInMirror(DUP_HAL_MODULE *hal, u32 mode); // 1 left and right, 2 top and bottom, 3 both

/** The mode, VI_WDR_LINEAR or VI_WDR_SHDR, of the device behind an ISP. */
i32 Dup_halSetWdrMode(u32 isp, u32 wdrMode);
i32 Dup_halGetWdrStatus(u32 isp, u32 *isOn);
}

namespace dsp {

/** Two on boards where a second object behind the camera's own turns the pictures upright. */
inline u32 objectsPerCamera()
{
    return dsp::bindsCapture() ? 2 : 1;
}

/** The number that status tables show for an out channel. */
constexpr u32 channelLabel(u32 ch)
{
    return ch < DUP_FIRST_EXTENDED ? ch : ch + 1;
}

} // namespace dsp
