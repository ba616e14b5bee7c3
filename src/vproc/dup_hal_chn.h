// What an out channel shows: size, turn, pace, crop. Called by the channel operations, which hold
// the object's lock.
#pragma once

#include "soc/processing.h"
#include "vproc/dup_hal.h"

/** How the unit shows a channel's pictures. */
struct DUP_CHN_ATTR {
    u32 width = 0;
    u32 height = 0;
    u32 depth = 0;      // 0: nothing can be taken
    u32 rotation = 0;   // quarter turns
    u32 sourcePath = 0; // of an extended channel
    u32 fpsDst = 0;
    u32 fpsSrc = 0;
    u32 format = 0;
    u32 align = 0;
};

enum DUP_CHN_KIND : u32 { DUP_KIND_PHYSICAL, DUP_KIND_EXTENDED };

extern "C" {
i32 Dup_halVprocSetChnAttr(u32 kind, u32 path, const DUP_CHN_ATTR *attr);
i32 Dup_halVprocSetChnAlign(u32 path, const u32 *align);
i32 Dup_halRotation(u32 rotation, u32 *direction); // the unit's code for quarter turns

// The commands of DUP_CMD.
i32 Dup_halSetOutChnRes(DUP_HAL_MODULE *hal, u32 ch, const DUP_OUT_RES *size);
i32 Dup_halSetOutChnRotate(DUP_HAL_MODULE *hal, u32 ch, const u32 *rotation);
i32 Dup_halSetPhyInChnScaleandCrop(DUP_HAL_MODULE *hal, u32 ch, const DUP_CROP_ATTR *crop);
i32 Dup_halSetOutChnCrop(DUP_HAL_MODULE *hal, u32 ch, const DUP_CROP_ATTR *crop);
i32 Dup_halSetOutChnAttr(DUP_HAL_MODULE *hal, u32 ch, const DUP_OUT_ATTR *attr);
i32 Dup_halSetOutChnDepth(DUP_HAL_MODULE *hal, u32 ch, const u32 *depth);
i32 Dup_halSetOutChnEnable(DUP_HAL_MODULE *hal, u32 ch, u32 enable);
i32 Dup_halSetOutChnScaleandCrop(DUP_HAL_MODULE *hal, u32 ch, const DUP_CROP_ATTR *crop);

i32 Dup_halStartChn(DUP_HAL_MODULE *hal, u32 ch);
/** Channel 0 runs for good on boards without rear objects: the extended channels live on it. */
i32 Dup_halStopChn(DUP_HAL_MODULE *hal, u32 ch);
/** Clears what the last owner has set, and chooses the memory chip. */
i32 Dup_halResetOutChnAttr(DUP_HAL_MODULE *hal, u32 ch, u32 ddr);

/** Prints a table of the channels. */
i32 Dup_halStatusInfo(const DUP_HAL_MODULE *hal, u32 idx);
}

namespace dsp {

constexpr DUP_CHN_KIND channelKind(u32 ch)
{
    return ch < DUP_FIRST_EXTENDED ? DUP_KIND_PHYSICAL : DUP_KIND_EXTENDED;
}

/** What a path gives out at present; the unit's result. */
i32 readOutput(u32 kind, u32 path, SOC_PROCESSING_OUTPUT &output);

} // namespace dsp
