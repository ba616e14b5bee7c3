// Lends framebuffers to the host and brings onto the display what the host has drawn. Called for
// host commands.
#include "display/fb_drv.h"

#include <unistd.h>

#include <cstdio>
#include <iterator>
#include <span>
#include <utility>

#include "picture/bmp.h"
#include "platform/cleanup.h"
#include "platform/file.h"
#include "platform/log.h"
#include "system/init_para.h"

// Keeps one record for the user interface and one for the cursor, and holds one lock while either
// is mapped, refreshed, saved or unmapped. Mapping first makes the memory behind the display, then
// the buffer the host draws into, and hands the addresses back in the host's own request. A
// refresh needs both and leaves the copying to fb_hal. Each half has its own flag, so a mapping or
// unmapping that stopped halfway can be taken up again by a later call. Snapshots write the same
// memory to BMP files.
LOG_SOURCE("DSP_DISP", "fb_drv");

FB_COMMON g_stFbCommon[2];
std::mutex dsp::fbLock;

namespace {

constexpr u32 userInterface = 0;
constexpr u32 cursor = 1;

constexpr u32 fileHeaderBytes = 14; // of a BMP file, before what says how its pixels lie
// A cursor takes twice the bytes of its picture, and 2 * 2^28 = 2^29 still fits a u32.
constexpr u32 maxSize = 1 << 28;    // far above any display, and safe to be doubled
constexpr u32 argbBits = 32;        // as the display's layer has it
constexpr u32 argbBytes = argbBits / 8;

using Entry = HAL_FB_ATTR::Entry;

/** Bytes of the entry's picture; 0 when it has none that the display could show. */
u32 sizeOf(const Entry &entry)
{
    // Counted in 64 bits, since 65536 x 65536 would wrap to 0 in a u32. The limit is compared in
    // pixels, 2^28 / 4 = 2^26, so the bytes returned fit a u32: 1920 x 1080 gives 8294400.
    const u64 size = u64(entry.width) * entry.height;
    return entry.bitsPerPixel != argbBits || size > maxSize / argbBytes ? 0 : size * argbBytes;
}

bool isSame(u32 width, u32 height, const Entry &entry)
{
    return width == entry.width && height == entry.height;
}

i32 createDev(u32 fb, FB_COMMON &rec)
{
    if (fb == cursor) {
        if (fb_halCreateDev1(&rec) == 0)
            return 0;
        LOG_ERROR("fb_halCreateDev1 failed !!");
        return -1;
    }
    // Set beforehand, so that the test below tells whether the device was opened at all. After the
    // close the old number stays in the record on purpose: fb_halDeleteDev unmaps only while it is
    // not -1.
    rec.fbFd = -1;
    i32 result = fb_halCreateDev(fb, &rec);
    if (rec.fbFd >= 0)
        close(rec.fbFd); // the mapping stays
    if (result != 0)
        LOG_ERROR("fb_halCreateDev failed !!");
    return result;
}

// Makes the display's half. A mapping of the same size is kept with its contents; one of another
// size is taken down first, since the record holds just one.
i32 mapDev(u32 fb, FB_COMMON &rec, const Entry &entry, u32 size)
{
    if (rec.DevMMAP == 1) {
        if (isSame(rec.devW, rec.devH, entry)) {
            LOG_WARN("MMAP: Dev Fb %d Already MMAP !", fb);
            return 0;
        }
        LOG_WARN("MMAP: Dev Fb %d Already exist,UMAP first !", fb);
        if (fb_halDeleteDev(fb, &rec) != 0) {
            LOG_ERROR("fb_halDeleteDev fb %d fail !", fb);
            return -1;
        }
        rec.DevMMAP = 0;
    }
    // Written before createDev, which reads the sides or the size from the record. If it fails,
    // DevMMAP is still 0 and the next mapping starts anew.
    rec.devW = entry.width;
    rec.devH = entry.height;
    rec.devSize = fb == cursor ? 2 * size : size;
    if (createDev(fb, rec) != 0)
        return -1;
    rec.disprotation = 0;
    rec.DevMMAP = 1;
    return 0;
}

i32 mapApp(u32 fb, FB_COMMON &rec, const Entry &entry, u32 size)
{
    if (rec.AppMMAP == 1) {
        // For a cursor equal sides are not enough, as its buffer must be the display half's
        // memory. Say 32 x 32 is mapped, a change to 64 x 64 fails in createDev, and 32 x 32 is
        // asked for again: the sides match, but appPa still names the old memory, which has to be
        // freed and replaced.
        bool isOwnBuffer = fb != cursor || rec.appPa == rec.devPa;
        if (isSame(rec.appW, rec.appH, entry) && isOwnBuffer) {
            LOG_WARN("MMAP: App Fb %d Already MMAP !", fb);
            return 0;
        }
        LOG_WARN("MMAP: App Fb %d , Already exist,UMAP first !", fb);
        if (fb_halDeleteAppFb(fb, &rec) != 0) {
            LOG_ERROR("UMAP: Already exist fb %d fail !", fb);
            return -1;
        }
        rec.AppMMAP = 0;
    }
    rec.appW = entry.width;
    rec.appH = entry.height;
    rec.appSize = size;
    if ((fb == cursor ? fb_halCreateAppFb1(&rec) : fb_halCreateAppFb(fb, &rec)) != 0) {
        LOG_ERROR("fb_halCreateAppFb failed !!");
        // The display's half is given up as well, so that this failure does not leave one half
        // mapped without the other.
        fb_halDeleteDev(fb, &rec);
        rec.DevMMAP = 0;
        return -1;
    }
    rec.bitWidth = entry.bitsPerPixel;
    rec.AppMMAP = 1;
    return 0;
}

i32 mapEntry(u32 fb, FB_COMMON &rec, const Entry &entry)
{
    const u32 size = sizeOf(entry);
    if (size == 0) {
        LOG_ERROR("error fb w(%d) h(%d) bits(%d) !!", entry.width, entry.height,
                  entry.bitsPerPixel);
        return -1;
    }
    if (!SystemPrm_getDspInitPara()) {
        LOG_ERROR("error !!");
        return -1;
    }
    // Must come before mapDev: fb_halCreateDev works out from it how many bytes the picture needs.
    rec.bytePerPixel = argbBytes;
    LOG_INFO("MMAP: New App Fb %d (%d x %d )", fb, entry.width, entry.height);
    // The display's half goes first because a cursor's host buffer is the same memory, taken over
    // from devPa and devVa.
    if (mapDev(fb, rec, entry, size) != 0 || mapApp(fb, rec, entry, size) != 0)
        return -1;
    LOG_INFO("MMAP : Dev Fb %d ,va 0x%x pa 0x%x ", fb, reinterpret_cast<u32>(rec.devVa), rec.devPa);
    LOG_INFO("MMAP : App Fb %d ,va 0x%x pa 0x%x ", fb, reinterpret_cast<u32>(rec.appVa), rec.appPa);
    return 0;
}

bool isFb(u32 fb)
{
    if (fb >= std::size(g_stFbCommon))
        LOG_ERROR("fbDev is err, fbDev = %d", fb);
    return fb < std::size(g_stFbCommon);
}

// Expects a checked fb and fbLock held by the caller. Reports which half is missing.
bool isMapped(u32 fb)
{
    if (g_stFbCommon[fb].AppMMAP != 1)
        LOG_ERROR("fbDev %d,App is not MMAP", fb);
    else if (g_stFbCommon[fb].DevMMAP != 1)
        LOG_ERROR("fbDev %d,Dev is not MMAP", fb);
    else
        return true;
    return false;
}

/** Writes a picture as a BMP file; without pixels only its header. */
i32 savePicture(const char *path, const u8 *pixels, u32 width, u32 height, u32 bytePerPixel)
{
    const u32 lineBytes = bytePerPixel * width;
    const u32 size = lineBytes * height;
    dsp::BmpHeader header = {};
    header.type = dsp::bmpType;
    header.fileSize = sizeof(header) + size;
    header.dataOffset = sizeof(header);
    // The info part is whatever follows the first 14 bytes; the two parts are written separately
    // below.
    header.infoSize = sizeof(header) - fileHeaderBytes;
    header.width = width;
    header.height = height;
    header.planes = 1;
    header.bitCount = 32;
    header.imageSize = size;

    LOG_INFO("%s", path);
    FILE *file = fopen(path, "wb");
    if (!file) {
        LOG_ERROR("open file failed !!");
        return -1;
    }
    dsp::Cleanup closeFile([&] { fclose(file); });
    const u8 *bytes = reinterpret_cast<const u8 *>(&header);
    if (SAL_fileWrite(bytes, fileHeaderBytes, 1, file) != 1) {
        LOG_ERROR("write bmp head data err !!");
        return -1;
    }
    if (SAL_fileWrite(bytes + fileHeaderBytes, header.infoSize, 1, file) != 1) {
        LOG_ERROR("write bmp head info data err !!");
        return -1;
    }
    LOG_INFO("file addr =%ld bmpdatasize = %d", ftell(file), size);
    bool isWritten = true;
    for (u32 row = pixels ? height : 0; row > 0 && isWritten; row--)
        isWritten = fwrite(pixels + (row - 1) * lineBytes, lineBytes, 1, file) == 1;
    // Flushed here because closeFile ignores what fclose returns, and a full disk might otherwise
    // go unnoticed.
    if (!isWritten || fflush(file) != 0) {
        LOG_ERROR("write bmp data err !!");
        return -1;
    }
    return 0;
}

} // namespace

i32 Fb_drvCheckFbIllegal(u32 fb)
{
    constexpr u32 last = std::size(g_stFbCommon) - 1;
    if (fb <= last)
        return 0;
    LOG_ERROR("fbDev (Illegal parameters),fbDev %d Max %d (0~%d)", fb, last, last);
    return -1;
}

i32 Fb_drvMmap(u32 fb, HAL_FB_ATTR *attr)
{
    if (!attr) {
        LOG_ERROR("pstHalFbAttr is NULL error!!!");
        return -1;
    }
    if (attr->count == 0 || attr->count > std::size(attr->entries)) {
        LOG_ERROR("max display dev num = [%d] is err !!", attr->count);
        return -1;
    }
    std::lock_guard guard(dsp::fbLock);
    FB_COMMON &rec = g_stFbCommon[fb];
    std::span entries(attr->entries, attr->count);
    // The entries share the one record of fb: with 1280 x 720 followed by 1920 x 1080, the second
    // replaces the first and both are given its addresses. A failure returns before any address is
    // written.
    for (const Entry &entry : entries)
        if (mapEntry(fb, rec, entry) != 0)
            return -1;
    // A later entry may have replaced what an earlier one got.
    for (Entry &entry : entries) {
        entry.appVirAddr = reinterpret_cast<u32>(rec.appVa);
        entry.devPhyAddr = rec.devPa;
        entry.appPhyAddr = rec.appPa;
    }
    return 0;
}

// Undoes both halves, and can be repeated: a half that is already gone only gives a warning. Each
// flag is cleared right after its half, so a call after a failure continues with what is left.
i32 Fb_drvUmap(u32 fb)
{
    if (!isFb(fb))
        return -1;
    std::lock_guard guard(dsp::fbLock);
    FB_COMMON &rec = g_stFbCommon[fb];
    if (rec.DevMMAP == 1) {
        if (fb_halDeleteDev(fb, &rec) != 0) {
            LOG_ERROR("error ");
            return -1;
        }
        rec.DevMMAP = 0;
        LOG_INFO("Dev Fb %d Umap Success !", fb);
    } else {
        LOG_WARN("Dev Fb %d Already Umap !", fb);
    }
    if (rec.AppMMAP == 1) {
        if (fb_halDeleteAppFb(fb, &rec) != 0) {
            LOG_ERROR("error ");
            return -1;
        }
        rec.AppMMAP = 0;
        LOG_INFO("App Fb %d Umap Success !", fb);
    } else {
        LOG_WARN("App Fb %d Already umap !", fb);
    }
    rec.bitWidth = 0;
    rec.disprotation = 0;
    // Has to follow fb_halDeleteDev, which would skip the munmap if it found -1 here.
    rec.fbFd = -1;
    rec.bytePerPixel = 0;
    return 0;
}

// A request must be given for the cursor too, although its drawing does not use it.
i32 Fb_drvFresh(u32 fb, const DISP_FB_FRESH_PRM *req)
{
    if (!req) {
        LOG_ERROR("prm is NULL !!");
        return -1;
    }
    if (!isFb(fb))
        return -1;
    std::lock_guard guard(dsp::fbLock);
    if (!isMapped(fb))
        return -1;
    if (fb == userInterface) {
        if (fb_halFreshFb(fb, &g_stFbCommon[fb], req) == 0)
            return 0;
        LOG_ERROR("fb_halFreshFb is error");
        return -1;
    }
    // The cursor is drawn over the user interface.
    if (!isMapped(userInterface))
        return -1;
    if (fb_halFreshFb1(&g_stFbCommon[userInterface], &g_stFbCommon[fb]) != 0) {
        LOG_ERROR("fb_halFreshFb1 is error");
        return -1;
    }
    return 0;
}

i32 Fb_drvSnap(u32 fb)
{
    if (fb >= std::size(g_stFbCommon)) {
        LOG_ERROR("fbDev=%d is err !!", fb);
        return -1;
    }
    std::lock_guard guard(dsp::fbLock);
    const FB_COMMON &rec = g_stFbCommon[fb];
    u32 width = rec.appW, height = rec.appH;
    // A 1920 x 1080 buffer shown after a quarter turn lies in display memory as 1080 x 1920, and
    // its lines must be cut at that width. The host's own buffer, saved further down, is not
    // turned.
    if (rec.disprotation == 1)
        std::swap(width, height);
    char path[128];
    snprintf(path, sizeof(path), "%sFb_devNO%d_%dx%d.bmp", dsp::dataFolder, fb, width, height);
    LOG_INFO("pBuf=%p disprotation 0x%x", rec.appVa, rec.disprotation);
    // When devVa is null the file gets its header alone, and that counts as success.
    if (savePicture(path, rec.devVa, width, height, rec.bytePerPixel) != 0)
        return -1;
    if (!rec.appVa)
        return 0;
    snprintf(path, sizeof(path), "%sSrc_Fb_devNO%d_%dx%d.bmp", dsp::dataFolder, fb, rec.appW,
             rec.appH);
    return savePicture(path, rec.appVa, rec.appW, rec.appH, rec.bytePerPixel);
}

FB_COMMON *Fb_drvGetFbCommon()
{
    return g_stFbCommon;
}
