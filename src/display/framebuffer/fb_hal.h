// The two framebuffers of the host, as memory: 0 is the user interface, which the host draws into a
// buffer of its own and a refresh brings onto the display; 1 is the mouse cursor, which a refresh
// draws over it. Called by fb_drv.
#pragma once

#include "dsp/display.h"

struct FB_COMMON {
    u32 devX;
    u32 devY;
    u32 devW; // what is on the display has its sides exchanged while disprotation is 1
    u32 devH;
    u32 devSize; // of a cursor: its picture, and as much for the pixels that lie under it
    u32 devPa;
    u8 *devVa;
    u32 devLen; // of the mapping of /dev/fb0
    u32 fbX;
    u32 fbY;
    u32 appW;
    u32 appH;
    u32 appSize;
    u32 appPa; // of a cursor the same as devPa
    u8 *appVa;
    i32 fbFd; // of the last mapping, closed since; -1 after an unmapping
    u32 bytePerPixel;
    u32 bitWidth;
    u32 AppMMAP; // 1 while the host's buffer exists
    u32 DevMMAP; // 1 while the picture on the display exists
    u32 disprotation;
};
static_assert(sizeof(FB_COMMON) == 84);

extern "C" {
i32 fb_halCreateDev(u32 fb, FB_COMMON *rec); // the caller closes fbFd
i32 fb_halCreateDev1(FB_COMMON *rec);
i32 fb_halCreateAppFb(u32 fb, FB_COMMON *rec);
i32 fb_halCreateAppFb1(FB_COMMON *rec);
i32 fb_halDeleteDev(u32 fb, FB_COMMON *rec);
i32 fb_halDeleteAppFb(u32 fb, FB_COMMON *rec);

i32 fb_halFreshFb(u32 fb, FB_COMMON *rec, const DISP_FB_FRESH_PRM *req); // without req not turned
i32 fb_halFreshFb1(FB_COMMON *rec0, FB_COMMON *rec1);

i32 fb_halFillColor32bit(u32 value, void *buf, u32 size);
i32 fb_halFillColor16bit(u16 value, void *buf, u32 size); // kept for its name

/** The whole source at (x, y) of the destination, but for pixels of the key's colour. */
i32 copy_mouse(u32 srcPa, u32 dstPa, u32 srcW, u32 srcH, u32 dstW, u32 dstH, u32 x, u32 y,
               u32 colourKey);
/** So much of the source as the destination holds, from (x, y) on. */
i32 copy_mouse_bg(u32 srcPa, u32 dstPa, u32 srcW, u32 srcH, u32 dstW, u32 dstH, u32 x, u32 y);
}
