// The table of picture geometry; only the visible camera's crop window changes after start-up.
#include "capture/capt_geometry.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <mutex>

#include "capture/capt_drv.h"
#include "capture/links.h"
#include "picture/jdec_drv.h"
#include "platform/align.h"
#include "platform/log.h"
#include "soc/memory.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "capt_drv");

namespace {

constexpr u32 largestWidth = 1920;
constexpr u32 largestHeight = 1080;

constexpr CAPT_RECT_SIZE captureSizes[CAPT_DEV_TYPES] = {
    {1920, 1080}, {1920, 1080}, {2688, 1940}, {USB_CAMERA_WIDTH, USB_CAMERA_HEIGHT}};

constexpr u32 cropRectangle = 1; // to the host a mode, in the crop block a bit of it

std::mutex matrixLock;
VIDEO_MATRIX_INFO g_stVideoMatrixInfo[CAPT_DEV_TYPES];

std::atomic<u32> viewChanges; // under way
std::atomic<u64> lastViewChange;

/** Only boards that scale their capture output have a window, and only on the visible camera. */
bool hasWindow(u32 chan)
{
    return dsp::scalesCapture() && chan == 0;
}

/**
 * The part of one axis that remains in the picture when its centre moves; false when that is next
 * to nothing.
 */
bool moveCentre(i32 shift, i32 size, u32 *start, u32 *length)
{
    i32 half = size / 2;
    if (shift >= half - 3 || shift <= 3 - half)
        return false;
    *start = std::max(2 * shift, 0);
    *length = dsp::alignDown(size - 2 * abs(shift), 4);
    return true;
}

void cropTo(const CAPT_WINDOW &window, CAPT_CROP_SCALE &crop)
{
    crop.uiX = window.x;
    crop.uiY = window.y;
    crop.uiW = window.width;
    crop.uiH = window.height;
}

} // namespace

void dsp::initCaptureGeometry()
{
    std::lock_guard guard(matrixLock);
    for (u32 type = 0; type < CAPT_DEV_TYPES; type++) {
        auto [width, height] = captureSizes[type];
        g_stVideoMatrixInfo[type] = {width, height, 0, 0, width, height, type, {}};
    }
}

bool dsp::readSource(VIDEO_MATRIX_INFO &source, u32 devType)
{
    source = {};
    source.dev_type = devType;
    if (Capt_drvGetSrcPicInfo(&source) == 0)
        return true;
    LOG_ERROR("Capt_drvGetSrcPicInfo fail!!!");
    return false;
}

CAPT_RECT_SIZE dsp::deliveredSize(const VIDEO_MATRIX_INFO &source)
{
    // Boards that bind capture to processing deliver upright pictures.
    if (dsp::bindsCapture())
        return {source.width, source.height};
    return {source.captWidth, source.captHeight};
}

u32 dsp::turnsToUpright(const VIDEO_MATRIX_INFO &source)
{
    return dsp::bindsCapture() ? 0 : source.rotation;
}

dsp::ViewChange::ViewChange()
{
    viewChanges++;
}

dsp::ViewChange::~ViewChange()
{
    lastViewChange = hd_gettime_us();
    viewChanges--; // not before: nobody may find the last time without the new one
}

u64 dsp::viewSince()
{
    return viewChanges ? UINT64_MAX : lastViewChange.load();
}

SAL_CROP dsp::turnWindow(const SAL_CROP &window, const CAPT_RECT_SIZE &size, u32 turns)
{
    const u32 x = std::min(window.left, size.width), w = std::min(window.width, size.width - x);
    const u32 y = std::min(window.top, size.height), h = std::min(window.height, size.height - y);
    const u32 right = size.width - x - w;
    const u32 bottom = size.height - y - h;
    switch (turns) {
    case 1:
        return {bottom, x, h, w};
    case 2:
        return {right, bottom, w, h};
    case 3:
        return {y, right, h, w};
    default:
        return {x, y, w, h};
    }
}

i32 Capt_drvGetSrcPicInfo(VIDEO_MATRIX_INFO *info)
{
    if (!info) {
        LOG_ERROR("Capt_drvGetSrcPicInfo err ");
        return -1;
    }
    if (info->dev_type >= CAPT_DEV_TYPES) {
        LOG_ERROR("stVideoMatrixInfo.dev_type is err ");
        return -1;
    }
    std::lock_guard guard(matrixLock);
    *info = g_stVideoMatrixInfo[info->dev_type];
    return 0;
}

i32 Capt_drvGetCropScaleInfo(CAPT_CROP_SCALE crops[2])
{
    if (!crops) {
        LOG_ERROR("Capt_drvGetCropScaleInfo err ");
        return -1;
    }
    std::lock_guard guard(matrixLock);
    crops[0] = g_stVideoMatrixInfo[CAPT_DEV_VISIBLE].crop;
    crops[1] = g_stVideoMatrixInfo[CAPT_DEV_INFRARED].crop;
    return 0;
}

i32 Capt_drvGetMaxRectInfo(CAPT_RECT_SIZE *rect)
{
    if (!rect) {
        LOG_ERROR("Capt_drvGetMaxRectInfo err ");
        return -1;
    }
    *rect = {largestWidth, largestHeight};
    return 0;
}

i32 Capt_drvSetVideoRotate(u32, u32 rotation)
{
    if (rotation < 4) {
        std::lock_guard guard(matrixLock);
        for (u32 type : {CAPT_DEV_VISIBLE, CAPT_DEV_INFRARED}) {
            VIDEO_MATRIX_INFO &info = g_stVideoMatrixInfo[type];
            auto [width, height] = captureSizes[type];
            info.width = rotation & 1 ? height : width;
            info.height = rotation & 1 ? width : height;
            info.rotation = rotation;
        }
    }
    if (dsp::tellRotation(rotation) != 0) {
        LOG_ERROR("Set the wrong rotate!");
        return -1;
    }
    return 0;
}

i32 Capt_drvSetVideoOffset(u32 chan, const CAPT_CENTER_OFFSET *prm)
{
    if (!hasWindow(chan))
        return 0;
    if (!prm) {
        LOG_ERROR("centeroffsetinfo is NULL !!!");
        return -1;
    }
    CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[0];
    CAPT_WINDOW &window = info.offsetWindow;
    std::lock_guard guard(matrixLock);
    CAPT_CROP_SCALE &crop = g_stVideoMatrixInfo[CAPT_DEV_VISIBLE].crop;
    if (prm->mode == 0) {
        window = {0, 0, info.width, info.height};
        cropTo(window, crop);
    } else if (prm->mode == 1) {
        if (!moveCentre(prm->uiCenterX, info.width, &window.x, &window.width)) {
            LOG_ERROR("pstCenterOffset->uiCenterX %d ERROR!!!", prm->uiCenterX);
            return -1;
        }
        crop.uiX = window.x;
        crop.uiW = window.width;
        if (!moveCentre(prm->uiCenterY, info.height, &window.y, &window.height)) {
            LOG_ERROR("pstCenterOffset->uiCenterY %d ERROR!!!", prm->uiCenterY);
            return -1;
        }
        crop.uiY = window.y;
        crop.uiH = window.height;
    }
    crop.mode = prm->mode;
    return 0;
}

i32 Capt_drvSetVideoPrm(u32 chan, const CAPT_CROP_PRM *prm)
{
    if (!hasWindow(chan))
        return 0;
    if (!prm) {
        LOG_ERROR("scaleinfo is NULL !!!");
        return -1;
    }
    const CAPT_DRV_CHN_INFO &info = g_stCaptDrvCtrl.chn[0];
    const CAPT_WINDOW &window = info.offsetWindow;
    std::lock_guard guard(matrixLock);
    CAPT_CROP_SCALE &crop = g_stVideoMatrixInfo[CAPT_DEV_VISIBLE].crop;
    if (prm->mode != cropRectangle) {
        cropTo(window, crop);
        return 0;
    }

    // The host counts in the whole picture; its rectangle shrinks into the window.
    bool hasArea = window.width != 0 && window.height != 0;
    float scaleX = hasArea ? float(window.width) / info.width : 1;
    float scaleY = hasArea ? float(window.height) / info.height : 1;
    u32 width = 0, height = 0;
    if (Capt_drvCheckCropPrm(info.width, info.height, prm) == 0) {
        width = dsp::alignDown(prm->uiW * scaleX, 4);
        height = dsp::alignDown(prm->uiH * scaleY, 4);
    }
    if (width == 0 || height == 0) {
        LOG_WARN("pstViOffset Value illegal !!! please check!!!");
        return -1;
    }
    cropTo({u32(prm->uiX * scaleX) + window.x, u32(prm->uiY * scaleY) + window.y, width, height},
           crop);
    crop.mode |= cropRectangle;
    return 0;
}

i32 Capt_drvCheckCropPrm(u32 width, u32 height, const CAPT_CROP_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("scaleinfo is NULL !!!");
        return -1;
    }
    if (prm->uiX >= width || prm->uiY >= height || prm->uiW < 4 || prm->uiH < 4) {
        LOG_ERROR("Value illegal!!!pstViOffset->uiX %d pstViOffset->uiY %d, pstViOffset->uiW %d "
                  "pstViOffset->uiH %d width %d, height %d ERROR!!!",
                  prm->uiX, prm->uiY, prm->uiW, prm->uiH, width, height);
        return -1;
    }
    if (prm->uiW > width - prm->uiX || prm->uiH > height - prm->uiY) {
        LOG_ERROR("Value illegal!!!width %d, height %d, pstViOffset->uiX %d pstViOffset->uiY %d, "
                  "pstViOffset->uiW %d pstViOffset->uiH %d ERROR!!!",
                  width, height, prm->uiX, prm->uiY, prm->uiW, prm->uiH);
        return -1;
    }
    return 0;
}
