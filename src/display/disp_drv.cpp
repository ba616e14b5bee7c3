#include "display/disp_drv.h"

#include <algorithm>
#include <span>

#include "display/disp_dev.h"
#include "display/disp_picture.h"
#include "display/disp_source.h"
#include "display/output/disp_draw_drv.h"
#include "display/output/disp_hal.h"
#include "display/sources/disp_dec_drv.h"
#include "display/sources/disp_nosignal_drv.h"
#include "platform/align.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "platform/text.h"
#include "soc/memory.h"
#include "system/hardware_record.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

namespace {

// --- The merged picture; all with layerMutexHdl held ---------------------------------------------

/** Paints a window, but not what another one covers of it. */
void paintBlack(const SAL_FRAME_BUF &frame, const SAL_CROP &window, const SAL_CROP &cover)
{
    constexpr u8 black[] = {0, 0x80};
    const u32 right = window.left + window.width;
    const u32 coverLeft = std::clamp(cover.left, window.left, right);
    const u32 coverRight = std::clamp(cover.left + cover.width, window.left, right);
    for (u32 plane : {0, 1}) {
        const u32 step = plane + 1; // picture lines for each of the plane's
        for (u32 y = window.top / step; y < (window.top + window.height) / step; y++) {
            u8 *line = frame.virAddr[plane] + y * frame.stride[plane];
            const bool isCovered = y >= cover.top / step && y < (cover.top + cover.height) / step;
            std::fill(line + window.left, line + (isCovered ? coverLeft : right), black[plane]);
            std::fill(line + (isCovered ? coverRight : right), line + right, black[plane]);
        }
    }
    HAL_memFlushCache(frame.virAddr[0], frame.bufLen);
}

/** A channel's window in the pictures. A still picture that lies over it would not come again. */
void blank(const DISP_LAYER &layer, const DISP_CHN &chn)
{
    const SAL_CROP cover = dsp::coverOf(layer, chn);
    paintBlack(layer.mergeFrame, chn.stVoRegion, cover);
    paintBlack(layer.vdecPpFrame, chn.stVoRegion, cover);
}

void freePictures(DISP_LAYER &layer)
{
    if (layer.mergeFrame.virAddr[0])
        HAL_memFree(layer.mergeFrame.phyAddr[0], layer.mergeFrame.virAddr[0]);
    layer.mergeFrame = {};
    if (layer.vdecPpFrame.virAddr[0])
        HAL_putVideotFrameBuff(&layer.vdecPpFrame);
    layer.vdecPpFrame = {};
}

/** The picture that the device shows, and the one in which two channels are put together. */
i32 makePictures(DISP_LAYER &layer, u32 width, u32 height)
{
    const u32 ddr = dsp::largeDdr();
    const u32 size = dsp::alignUp(height, 16) * dsp::alignUp(width, 16) * 3 / 2;
    SAL_FRAME_BUF &merged = layer.mergeFrame;
    void *pixels = nullptr;
    if (HAL_memAlloc("dispMerge", &merged.phyAddr[0], &pixels, size, ddr) != 0) {
        LOG_ERROR("HAL_memAlloc failed bufsize %d!!!", size);
        return -1;
    }
    merged.tag = SAL_FRAME_TAG;
    merged.dataFormat = SOC_FORMAT_NV12;
    merged.virAddr[0] = static_cast<u8 *>(pixels);
    merged.bufLen = size;
    dsp::copyText(merged.name, "mergeBuf");
    dsp::layOutNv12(merged, width, height, dsp::alignUp(width, 4));

    SAL_FRAME_BUF &shown = layer.vdecPpFrame;
    shown.width = width;
    shown.height = height;
    shown.poolId = ddr;
    dsp::copyText(shown.name, "vdec_pp");
    return Disp_halGetVideoFrameBuf(&shown) == 0 ? Disp_halClearFrameBuf(&merged) : -1;
}

/** The first start makes the pictures, and the first one after the device has changed its size. */
i32 preparePictures(DISP_DEV &dev, u32 rotate)
{
    DISP_LAYER &layer = dev.szLayer;
    const bool isTurned = rotate % 2 == 1;
    const u32 width = isTurned ? dev.height : dev.width;
    const u32 height = isTurned ? dev.width : dev.height;
    if (layer.vdecPpFrame.width == width && layer.vdecPpFrame.height == height)
        return 0;
    freePictures(layer);
    for (DISP_CHN &chn : layer.chn)
        chn.stVoRegion = {};
    if (makePictures(layer, width, height) != 0) {
        freePictures(layer);
        return -1;
    }
    return 0;
}

SAL_CROP placeOf(const DISP_DEV &dev, const DISP_CHN &chn)
{
    return dsp::placeInPicture({chn.leftTopX, chn.leftTopY, chn.chnW, chn.chnH},
                               g_stDispHalDev[dev.voDev].mirror, chn.rotate, dev.width, dev.height);
}

/** Places the channel in the device's picture. */
i32 Disp_drvSetRegionPrm(DISP_DEV &dev, DISP_CHN &chn)
{
    if (preparePictures(dev, chn.rotate) != 0)
        return -1;
    chn.stVoRegion = placeOf(dev, chn);
    blank(dev.szLayer, chn);
    return 0;
}

/** What the path was given last is what it starts with, also after a stop. */
void pushPicture(const DISP_DEV &dev)
{
    if (g_stDispHalDev[dev.voDev].started)
        Disp_halPushInFrame(Disp_halGetVoutPath(dev.voDev), dev.szLayer.vdecPpFrame.pVideoFrame);
}

// --- Start and stop ------------------------------------------------------------------------------

i32 Disp_drvCheckChnPrm(const DISP_DEV &dev, const DISP_START_PRM::Entry &entry)
{
    const auto &[uiChan, x, y, w, h, reserved20, layer, reserved32] = entry;
    if (x <= dev.width && y <= dev.height && w <= dev.width - x && h <= dev.height - y)
        return 0;
    LOG_ERROR("voDev %d alloc( %d, %d ) w %d h %d,layer w %d h %d ", dev.voDev, x, y, w, h,
              dev.width, dev.height);
    return -1;
}

bool isRunning(const DISP_CHN &chn)
{
    return chn.enable;
}

bool isAnotherRunning(const DISP_LAYER &layer, const DISP_CHN &chn)
{
    return std::ranges::any_of(layer.chn, [&](auto &each) { return &each != &chn && each.enable; });
}

/** Takes a channel's last picture off the display, with layerMutexHdl held. */
void erase(DISP_DEV &dev, const DISP_CHN &chn)
{
    dev.szLayer.dispSendChnReady[chn.uiChan] = 0;
    dev.szLayer.chnReadyFailedCnt[chn.uiChan] = 0;
    blank(dev.szLayer, chn);
    pushPicture(dev);
}

i32 stopChannel(DISP_DEV &dev, DISP_CHN &chn)
{
    if (dsp::rest(dev, chn) != 0)
        return -1;
    std::lock_guard guard(dev.szLayer.layerMutexHdl);
    chn.leftTopX = chn.leftTopY = chn.chnW = chn.chnH = chn.layer = 0;
    return 0;
}

/** A film's pictures from before now don't come again when the host opens the window again. */
void forgetFilm(DISP_CHN &chn)
{
    std::lock_guard turn(chn.chnMutexHdl);
    if (!chn.stInModule.pVdecHandle)
        return;
    chn.stInModule.since = hd_gettime_us();
    Disp_drvForgetVdec(&chn);
}

/** The output path stands while no channel runs. */
i32 stopIdleOutput(DISP_DEV &dev)
{
    std::lock_guard guard(dev.szLayer.layerMutexHdl);
    if (std::ranges::any_of(dev.szLayer.chn, isRunning) || Disp_halDisableChn(dev.voDev) == 0)
        return 0;
    LOG_ERROR("Disp_halDisableChn error !");
    return -1;
}

/** Shows the channel in its new window, and its source, if it has one. */
i32 startChannel(DISP_DEV &dev, DISP_CHN &chn, const DISP_START_PRM::Entry &entry)
{
    std::lock_guard turn(chn.chnMutexHdl);
    {
        std::lock_guard guard(dev.szLayer.layerMutexHdl);
        chn.leftTopX = entry.leftTopX;
        chn.leftTopY = entry.leftTopY;
        chn.chnW = entry.chnW;
        chn.chnH = entry.chnH;
        chn.layer = entry.layer;
        LOG_WARN("Disp voChn=%d, pDispChn->leftTopX=%d,pDispChn->leftTopY=%d,pDispChn->chnW=%d, "
                 "pDispChn->chnH=%d!!!",
                 chn.uiChan, chn.leftTopX, chn.leftTopY, chn.chnW, chn.chnH);
        if (Disp_drvSetRegionPrm(dev, chn) != 0) {
            LOG_ERROR("Disp_drvSetRegionPrm error !!");
            return -1;
        }
        const SAL_CROP wholeDevice = {0, 0, dev.width, dev.height};
        if (Disp_halSetPath(dev.voDev, &wholeDevice) != 0) {
            LOG_ERROR("Disp_halSetPath error !!");
            return -1;
        }
    }
    if (chn.stInModule.enable && dsp::attachSource(chn) != 0)
        return -1;
    std::lock_guard guard(dev.szLayer.layerMutexHdl);
    if (Disp_halEnableChn(dev.voDev) != 0) {
        LOG_ERROR("Disp_halEnableChn error !");
        return -1;
    }
    return 0;
}

/** The device that a request means, or NULL with a log line. */
DISP_DEV *deviceFor(const void *prm, u32 voDev)
{
    if (!prm) {
        LOG_ERROR("pstDispCtrl error ");
        return nullptr;
    }
    DISP_DEV *dev = Disp_drvGetDev(voDev);
    if (!dev)
        LOG_ERROR("error voDev = %d!!", voDev);
    return dev;
}

bool runsThere(const DISP_CHN &chn, const DISP_START_PRM::Entry &entry)
{
    return chn.enable && chn.leftTopX == entry.leftTopX && chn.leftTopY == entry.leftTopY &&
           chn.chnW == entry.chnW && chn.chnH == entry.chnH && chn.layer == entry.layer;
}

} // namespace

i32 dsp::rest(DISP_DEV &dev, DISP_CHN &chn)
{
    Disp_drvChnCtrl(&chn, 0);
    i32 result = 0;
    {
        std::lock_guard turn(chn.chnMutexHdl);
        if (chn.stInModule.enable)
            result = detachSource(chn);
        if (hideFaces(chn) != 0)
            LOG_ERROR("Disp_halStopFaceCorner error");
        std::lock_guard guard(dev.szLayer.layerMutexHdl);
        erase(dev, chn);
    }
    repeatStills(dev.szLayer);
    return result;
}

i32 dsp::clearWindow(const DISP_CHN &chn)
{
    DISP_DEV &dev = *Disp_drvGetDev(chn.voDev);
    std::lock_guard guard(dev.szLayer.layerMutexHdl);
    erase(dev, chn);
    return isAnotherRunning(dev.szLayer, chn) ? 0 : Disp_halDisableChn(chn.voDev);
}

void dsp::blacken(DISP_DEV &dev)
{
    DISP_LAYER &layer = dev.szLayer;
    if (!layer.vdecPpFrame.pVideoFrame) // nothing has started yet
        return;
    Disp_halClearFrameBuf(&layer.mergeFrame);
    Disp_halClearFrameBuf(&layer.vdecPpFrame);
    std::ranges::fill(layer.dispSendChnReady, 0);
    pushPicture(dev);
}

void dsp::placeWindows(DISP_DEV &dev)
{
    for (DISP_CHN &chn : dev.szLayer.chn) {
        if (!chn.enable)
            continue;
        const SAL_CROP place = placeOf(dev, chn);
        chn.stVoRegion.left = place.left; // the size stays: turns read it
        chn.stVoRegion.top = place.top;
    }
}

i32 Disp_drvStart(u32 voDev, DISP_START_PRM *prm)
{
    DISP_DEV *dev = deviceFor(prm, voDev);
    if (!dev)
        return -1;
    if (prm->uiCnt == 0 || prm->uiCnt > dev->szLayer.chnNum) {
        LOG_ERROR("error pstDispCtrl uiChnCnt %d ", prm->uiCnt);
        return -1;
    }
    const std::span entries(prm->entries, prm->uiCnt);
    for (u32 i = 0; i < entries.size(); i++)
        LOG_WARN("Disp start uiCnt%d, pstDispCtrl[%d]: layer%d, uiChan%d!!!", prm->uiCnt, i,
                 entries[i].layer, entries[i].uiChan);

    for (DISP_START_PRM::Entry &entry : entries) {
        DISP_CHN *chn = Disp_drvGetDevChn(voDev, entry.uiChan);
        if (!chn) {
            LOG_ERROR("pDispChn is NULL!!!voDev:%d,voChn:%d", voDev, entry.uiChan);
            return -1;
        }
        entry.leftTopX = dsp::alignDown(entry.leftTopX, 2);
        entry.leftTopY = dsp::alignDown(entry.leftTopY, 2);
        entry.chnW = dsp::alignDown(entry.chnW, 4);
        entry.chnH = dsp::alignDown(entry.chnH, 2);
        if (runsThere(*chn, entry))
            continue;
        if (Disp_drvCheckChnPrm(*dev, entry) != 0) {
            LOG_ERROR("Disp_drvCheckChnPrm error !!");
            return -1;
        }
        if (chn->enable && (stopChannel(*dev, *chn) != 0 || stopIdleOutput(*dev) != 0)) {
            LOG_ERROR("Disp_drvStop error!");
            return -1;
        }
        if (startChannel(*dev, *chn, entry) != 0)
            return -1;
        Disp_drvChnCtrl(chn, 1);
        dsp::repeatStills(dev->szLayer);
    }

    for (DISP_CHN &chn : dev->szLayer.chn) {
        if (!chn.enable || std::ranges::count(entries, chn.uiChan, &DISP_START_PRM::Entry::uiChan))
            continue;
        LOG_WARN("Disp start stop chn %d!!!", chn.uiChan);
        dsp::rest(*dev, chn);
        forgetFilm(chn);
    }
    LOG_WARN("disp start alloc ok,szLayer.chnCnt=%d!!!",
             std::ranges::count_if(dev->szLayer.chn, isRunning));
    return 0;
}

i32 Disp_drvStop(u32 voDev, const DISP_STOP_PRM *prm)
{
    DISP_DEV *dev = deviceFor(prm, voDev);
    if (!dev)
        return -1;
    if (prm->uiCnt == 0 || prm->uiCnt > dev->szLayer.chnNum) {
        LOG_ERROR("error uiCnt 0 %d, max cnt erro %d", prm->uiCnt, dev->szLayer.chnNum);
        return -1;
    }
    const std::span channels(prm->uiChan, prm->uiCnt);
    for (u32 uiChan : channels)
        LOG_WARN("Disp stop uiCnt%d, pstDispCtrl->uiChan%d!!!", prm->uiCnt, uiChan);
    for (u32 uiChan : channels) {
        DISP_CHN *chn = Disp_drvGetDevChn(voDev, uiChan);
        if (!chn) {
            LOG_ERROR("voDev %d voChn %d is not use !", voDev, uiChan);
            return -1;
        }
        if (!chn->enable)
            continue;
        if (stopChannel(*dev, *chn) != 0)
            return -1;
        forgetFilm(*chn);
    }
    if (stopIdleOutput(*dev) != 0)
        return -1;
    LOG_WARN("disp clear ok!!!");
    return 0;
}
