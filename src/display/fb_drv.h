// The framebuffers into which the host draws, and what they are on the display.
#pragma once

#include <mutex>

#include "display/framebuffer/fb_hal.h"

extern "C" {
extern FB_COMMON g_stFbCommon[2];

i32 Fb_drvCheckFbIllegal(u32 fb); // 0 when the framebuffer exists
i32 Fb_drvMmap(u32 fb, HAL_FB_ATTR *attr);
i32 Fb_drvUmap(u32 fb);
i32 Fb_drvFresh(u32 fb, const DISP_FB_FRESH_PRM *req);
i32 Fb_drvSnap(u32 fb);

/** Both records, framebuffer 0 first. They and their memory hold still under dsp::fbLock. */
FB_COMMON *Fb_drvGetFbCommon();

i32 Fb_hal_drvProcProcess(char *text);
void Fb_hal_drvHelpInfo();
void Fb_hal_drvStatusInfo();
const char *Fb_hal_drvGetFuncitonList();
}

namespace dsp {

/** Held by whoever maps, unmaps or uses a framebuffer. */
extern std::mutex fbLock;

} // namespace dsp
