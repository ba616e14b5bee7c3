// The framebuffers into which the host draws.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Fb_drvCheckFbIllegal(u32 fb); // 0 when the framebuffer exists
i32 Fb_drvMmap(u32 fb, void *prm);
i32 Fb_drvUmap(u32 fb);
i32 Fb_drvFresh(u32 fb, void *prm);
i32 Fb_drvSnap(u32 fb);

i32 Fb_hal_drvProcProcess(char *text);
void Fb_hal_drvHelpInfo();
const char *Fb_hal_drvGetFuncitonList();
}
