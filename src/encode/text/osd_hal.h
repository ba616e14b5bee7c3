// Text lines as stamps of the SoC's encoder: one region for each line of a channel. Called under
// the lock of osd_drv.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

constexpr u32 OSD_RGN_TEXT = 0; // the only type of region

extern "C" {
i32 OSD_halCreat(u32 count); // of channels
i32 GetFreeRgnHandle(u32 chan, u32 type, u32 *id);

/** `port` is the input port of the encoder whose pictures get the stamp. */
i32 OSD_halRgnCreate(u32 chan, u32 port, u32 line, u32 type);
i32 OSD_halCheckRgnState(u32 chan, u32 line, u32 type); // 0 when the region exists
i32 OSD_halRgnStop(u32 chan, u32 line);                 // hides it until its next picture
i32 OSD_halRgnDestroy(u32 chan, u32 line);
i32 OSD_halRgnDeAttach(); // no effect; kept for its name

/** Pictures are ARGB4444 without gaps; places count in pixels of the encoded picture. */
i32 OSD_halLocateAdjust(u32 chan, u32 line, u32 type, u32 x, u32 y, u32 width, u32 height,
                        const u16 *picture);
i32 OSD_halUpdateBmpToRgn(u32 chan, u32 line, const u16 *picture, u32 width, u32 height);

/** Maps the luma plane of a frame that has only its physical address, and lets it go again. */
i32 OSD_halGetRefImg(SAL_FRAME_BUF *frame);
i32 OSD_halReleaseRefImg(SAL_FRAME_BUF *frame);
}

namespace dsp {

/** Whether the encoder stamps a line's last picture. */
bool isRegionShown(u32 chan, u32 line);

/** Takes a line off the pictures and gives its region back, if it has one. */
void removeRegion(u32 chan, u32 line);

} // namespace dsp
