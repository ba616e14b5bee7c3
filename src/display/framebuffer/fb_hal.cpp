// Memory and pictures of the host's framebuffers. All pixels are moved by the graphics engine.
#include "display/framebuffer/fb_hal.h"

#include <fcntl.h>
#include <linux/fb.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "display/output/disp_hal.h"
#include "platform/cleanup.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/graphics.h"
#include "system/hardware_record.h"

// Provides the memory behind each framebuffer record and carries pictures from it to the display.
// The user interface has two memories, the mapped display device and an allocated buffer, and a
// refresh copies or rotates the second into the first. The cursor has a single allocation: its
// picture in the first half, the screen pixels it covers in the second. A cursor refresh puts the
// covered pixels back, saves those now under it and draws, while a flag shared by both kinds of
// refresh tells whether there is anything to put back. The functions take no lock themselves.
LOG_SOURCE("DSP_DISP", "fb_hal");

namespace {

constexpr u32 fbCnt = 2;
constexpr u32 argbBytes = 4; // the display's framebuffer layer and the engine know no other pixels

/** 1 while the cursor is not on the display: nothing lies under it that would have to come back. */
u32 isFirstFresh = 1;

// Hands over the virtual address only on success; a failed allocation leaves virAddr as it was.
i32 allocFb(const char *name, u32 size, u32 &phyAddr, u8 *&virAddr)
{
    void *address = nullptr;
    if (HAL_memAlloc(name, &phyAddr, &address, size, dsp::largeDdr()) != 0)
        return -1;
    virAddr = static_cast<u8 *>(address);
    return 0;
}

// One plane whose lines follow each other without a gap: a picture 32 pixels wide has a stride of
// 128 bytes. The width given must therefore be the one the memory is really laid out with.
SOC_GFX_IMAGE argbImage(u32 phyAddr, u32 width, u32 height)
{
    return {{width, height}, SOC_FORMAT_ARGB, {phyAddr}, {argbBytes * width}};
}

i32 copyArgb(const SOC_GFX_IMAGE &src, const SOC_GFX_REGION &region, const SOC_GFX_IMAGE &dst,
             u32 x, u32 y, u32 colourKey)
{
    SOC_GFX_COPY copy = {src, dst, region, x, y, colourKey, 256};
    return hd_gfx_copy(&copy);
}

/** The host can map no other framebuffers. */
bool isArgb(const FB_COMMON &rec)
{
    if (rec.bytePerPixel != argbBytes)
        LOG_ERROR("%d bytes a pixel is err !", rec.bytePerPixel);
    return rec.bytePerPixel == argbBytes;
}

bool isRecord(u32 fb, const FB_COMMON *rec)
{
    if (!rec)
        LOG_ERROR("pstfb_prm is NULL !");
    else if (fb >= fbCnt)
        LOG_ERROR("fbDev is err, fbDev = %d", fb);
    else
        return true;
    return false;
}

} // namespace

// The size is in bytes and rounded down to whole pixels: 10 bytes fill two values and leave the
// last two bytes alone.
i32 fb_halFillColor32bit(u32 value, void *buf, u32 size)
{
    if (!buf)
        return -1;
    std::fill_n(static_cast<u32 *>(buf), size / sizeof(value), value);
    return 0;
}

i32 fb_halFillColor16bit(u16 value, void *buf, u32 size)
{
    if (!buf)
        return -1;
    std::fill_n(static_cast<u16 *>(buf), size / sizeof(value), value);
    return 0;
}

// Maps the display device and clears the picture. The record gets its addresses only once
// everything has succeeded, but fbFd is set as soon as the device is opened and remains open on
// failure too.
i32 fb_halCreateDev(u32 fb, FB_COMMON *rec)
{
    if (!rec) {
        LOG_ERROR("pstfb_prm is NULL !");
        return -1;
    }
    if (rec->devW == 0) {
        LOG_ERROR("buffWidth is error !");
        return -1;
    }
    if (rec->devH == 0) {
        LOG_ERROR("buffHeight is error !");
        return -1;
    }

    char path[16];
    snprintf(path, sizeof(path), "/dev/fb%d", fb);
    rec->fbFd = open(path, O_RDWR);
    if (rec->fbFd < 0) {
        LOG_ERROR("Error: Cannot open framebuffer device.");
        return -1;
    }
    fb_fix_screeninfo info = {};
    if (ioctl(rec->fbFd, FBIOGET_FSCREENINFO, &info) != 0) {
        LOG_ERROR("Error reading fixed information.");
        return -1;
    }
    // Widened to 64 bits so that large sides cannot wrap past the check. 1920 x 1080 at 4 bytes
    // needs 8294400 bytes of the device's memory; with less, the clearing below would run over the
    // end of the mapping.
    u64 size = u64(rec->bytePerPixel) * rec->devW * rec->devH;
    if (size > info.smem_len) {
        LOG_ERROR("%d x %d is larger than the framebuffer, %d bytes !", rec->devW, rec->devH,
                  info.smem_len);
        return -1;
    }
    // The whole device memory is mapped, not just the picture. The same length goes into devLen,
    // because fb_halDeleteDev has to unmap as much.
    void *memory = mmap(nullptr, info.smem_len, PROT_READ | PROT_WRITE, MAP_SHARED, rec->fbFd, 0);
    if (memory == MAP_FAILED) {
        LOG_ERROR("Error: failed to map framebuffer device to memory.");
        return -1;
    }
    // Undoes the mapping on each return until dismiss is called.
    dsp::Cleanup unmap([&] { munmap(memory, info.smem_len); });

    u32 phyAddr = 0;
    // The graphics engine is given physical addresses, and mmap yields only a virtual one.
    if (Disp_halGetFbPhyAddr(0, &phyAddr) != 0) {
        LOG_ERROR("Disp_halGetFbPhyAddr is error");
        return -1;
    }
    if (fb_halFillColor32bit(0, memory, size) != 0) {
        LOG_ERROR("fb_halFillColor32bit is error");
        return -1;
    }
    if (HAL_memFlushCache(memory, size) != 0) {
        LOG_ERROR("HAL_memFlushCache is error");
        return -1;
    }
    unmap.dismiss();
    rec->devPa = phyAddr;
    rec->devVa = static_cast<u8 *>(memory);
    rec->devLen = info.smem_len;
    // The display has just been cleared, so pixels saved under an earlier cursor must not be put
    // back onto it.
    isFirstFresh = 1;
    return 0;
}

// Allocates devSize bytes, which the caller has already doubled to make room for the covered
// pixels. The new second half holds none yet, hence the flag.
i32 fb_halCreateDev1(FB_COMMON *rec)
{
    if (allocFb("DispFbDevInit", rec->devSize, rec->devPa, rec->devVa) != 0) {
        LOG_ERROR("disp HAL_memAlloc is error!!!");
        return -1;
    }
    isFirstFresh = 1;
    return 0;
}

i32 fb_halCreateAppFb(u32, FB_COMMON *rec)
{
    if (!rec) {
        LOG_ERROR("pstfb_prm is NULL !");
        return -1;
    }
    if (allocFb("DispFbAppInit", rec->appSize, rec->appPa, rec->appVa) != 0) {
        LOG_ERROR("fb HAL_memAlloc is error!!!");
        return -1;
    }
    return 0;
}

// Allocates nothing: host and display side share one memory. It is freed once, through appPa and
// appVa in fb_halDeleteAppFb.
i32 fb_halCreateAppFb1(FB_COMMON *rec)
{
    rec->appPa = rec->devPa;
    rec->appVa = rec->devVa;
    return 0;
}

i32 fb_halDeleteDev(u32 fb, FB_COMMON *rec)
{
    if (!isRecord(fb, rec))
        return -1;
    // Holds for a mapped device only. A cursor has no devLen, so its addresses are merely
    // forgotten here and the memory stays until fb_halDeleteAppFb. Clearing devVa afterwards keeps
    // a second call from unmapping again.
    if (rec->fbFd != -1 && rec->devLen != 0 && rec->devVa) {
        fb_halFillColor32bit(0, rec->devVa, rec->devLen);
        munmap(rec->devVa, rec->devLen);
    }
    rec->devPa = 0;
    rec->devVa = nullptr;
    LOG_INFO("fb_halDeleteDev Fb %d Success !", fb);
    return 0;
}

i32 fb_halDeleteAppFb(u32 fb, FB_COMMON *rec)
{
    if (!isRecord(fb, rec))
        return -1;
    // A size of 0 means that no buffer was ever asked for in this record.
    if (rec->appSize == 0) {
        LOG_ERROR("buffSize = %d", rec->appSize);
        return -1;
    }
    if (rec->appVa) {
        fb_halFillColor32bit(0, rec->appVa, rec->appSize);
        HAL_memFree(rec->appPa, rec->appVa);
    }
    rec->appPa = 0;
    rec->appVa = nullptr;
    LOG_INFO("fb_halDeleteDev Fb %d Success !", fb);
    return 0;
}

i32 fb_halFreshFb(u32, FB_COMMON *rec, const DISP_FB_FRESH_PRM *req)
{
    if (!rec) {
        LOG_ERROR("pstfb_prm is NULL !");
        return -1;
    }
    // Counted in quarter turns, 0 to 3.
    const u32 rotate = req ? req->rotate : 0;
    if (rotate > 3) {
        LOG_ERROR("rotate %d is err !", rotate);
        return -1;
    }
    if (!isArgb(*rec))
        return -1;

    SAL_FRAME_BUF src = {}, dst = {};
    src.width = dst.width = rec->appW;
    src.height = dst.height = rec->appH;
    // One or three quarter turns exchange the sides: 1920 x 1080 becomes 1080 x 1920. The stride
    // below is taken after the exchange, here 4 * 1080 = 4320 bytes.
    if (rotate % 2)
        std::swap(dst.width, dst.height);
    src.phyAddr[0] = rec->appPa;
    dst.phyAddr[0] = rec->devPa;
    for (SAL_FRAME_BUF *buf : {&src, &dst}) {
        buf->dataFormat = SAL_FORMAT_ARGB;
        buf->phyAddr[1] = buf->phyAddr[0] + buf->width * buf->height; // the engine asks for one
        buf->stride[0] = rec->bytePerPixel * buf->width;
    }
    dst.rotate = rotate;
    if (req)
        LOG_DEBUG("rotate %d!!!", rotate * 90);
    i32 result = rotate ? HAL_bufQuickRotate(&src, &dst) : HAL_bufQuickCopy(&src, &dst);
    HAL_memFlushCache(rec->devVa, rec->bytePerPixel * rec->devW * rec->devH);
    if (result != 0)
        return result; // the last picture stays, as it lies, with its cursor
    // Half a turn keeps the sides and gives 0. Cursor refreshes and snapshots read this to know
    // how wide a line on the display is. It changes only after a successful copy, so it describes
    // the picture really there.
    rec->disprotation = rotate % 2;
    isFirstFresh = 1; // the cursor is wiped away
    return 0;
}

// Three copies at one place, in a fixed order: put back, save, draw. Saving before putting back
// would store the old cursor as background, and saving after drawing would store the new one.
i32 fb_halFreshFb1(FB_COMMON *rec0, FB_COMMON *rec1)
{
    if (!isArgb(*rec0) || !isArgb(*rec1))
        return -1;
    const u32 w = rec1->devW, h = rec1->devH;
    // The width on the display sets the stride. After a quarter turn of 1920 x 1080 a line has
    // 1080 pixels; with 1920 the cursor's lines would land in the wrong places.
    u32 screenW = rec0->devW, screenH = rec0->devH;
    if (rec0->disprotation)
        std::swap(screenW, screenH);
    // The second half of the cursor's memory: for 32 x 32, devSize is 8192 and the saved pixels
    // start 4096 bytes in.
    const u32 saved = rec1->devPa + rec1->devSize / 2;

    // Just the first half is flushed, as that is where the host draws; the second is filled by the
    // engine.
    HAL_memFlushCache(rec1->devVa, rec1->devSize / 2);
    if (!isFirstFresh) {
        i32 result = copy_mouse(saved, rec0->devPa, w, h, screenW, screenH, w, h, 0);
        if (result != 0) {
            LOG_ERROR("copy_mouse error!!!ret:%d", result);
            return -1;
        }
    }
    i32 result = copy_mouse_bg(rec0->devPa, saved, screenW, screenH, w, h, w, h);
    if (result != 0) {
        LOG_ERROR("copy_mouse_bg error!!!ret:%d", result);
        return -1;
    }
    // Cleared as soon as the background is saved, before drawing, so that even after a failed
    // drawing the next refresh puts these pixels back.
    isFirstFresh = 0;
    // Pixels of the value 0xFFFFFFFF are left out, so the screen shows through there.
    result = copy_mouse(rec1->devPa, rec0->devPa, w, h, screenW, screenH, w, h, 0xFFFFFFFF);
    if (result != 0) {
        LOG_ERROR("copy_mouse error!!!ret:%d", result);
        return -1;
    }
    return 0;
}

i32 copy_mouse(u32 srcPa, u32 dstPa, u32 srcW, u32 srcH, u32 dstW, u32 dstH, u32 x, u32 y,
               u32 colourKey)
{
    return copyArgb(argbImage(srcPa, srcW, srcH), {0, 0, srcW, srcH}, argbImage(dstPa, dstW, dstH),
                    x, y, colourKey);
}

i32 copy_mouse_bg(u32 srcPa, u32 dstPa, u32 srcW, u32 srcH, u32 dstW, u32 dstH, u32 x, u32 y)
{
    return copyArgb(argbImage(srcPa, srcW, srcH), {x, y, dstW, dstH}, argbImage(dstPa, dstW, dstH),
                    0, 0, 0);
}
