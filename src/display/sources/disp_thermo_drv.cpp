#include "display/sources/disp_thermo_drv.h"

#include <arm_neon.h>

#include <algorithm>
#include <cstring>

#include "display/output/disp_hal.h"
#include "display/output/readable.h"
#include "display/own_frame.h"
#include "picture/jdec_drv.h"
#include "picture/jdec_soft.h"
#include "platform/align.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "system/hardware_record.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

namespace {

constexpr u32 largestFile = 204800;
constexpr u8 grey = 128;

struct Size {
    u32 width;
    u32 height;
};

// --- Rectangles ----------------------------------------------------------------------------------

bool fitsDevice(const SAL_CROP &rect, const DISP_DEV &dev, const char *name)
{
    const auto [x, y, w, h] = rect;
    if (w == 0 || h == 0)
        LOG_ERROR("%sW %d ,%sH %d ,can not be 0 !!!", name, w, name, h);
    else if (u64(x) + w > dev.width)
        LOG_ERROR("%sX %d ,%sW %d ,is out of range !!!", name, x, name, w);
    else if (u64(y) + h > dev.height)
        LOG_ERROR("%sY %d ,%sH %d ,is out of range !!!", name, y, name, h);
    else
        return true;
    return false;
}

/** A window of the device on the canvas, in steps that the scaling unit can place. */
SAL_CROP placeOnCanvas(const SAL_CROP &rect, const DISP_CHN &chn, const Size &canvas)
{
    // The unit leaves out an odd rest at the right and below.
    const Size used = {dsp::alignDown(canvas.width, 16), dsp::alignDown(canvas.height, 2)};
    const float scaleX = float(used.width) / canvas.width;
    const float scaleY = float(used.height) / canvas.height;
    auto across = [&](u32 v, u32 step) { return dsp::alignDown(u32(v * scaleX), step); };
    auto down = [&](u32 v) { return dsp::alignDown(u32(v * scaleY), 2); };
    const auto [x, y, w, h] = rect;
    const u32 mirror = g_stDispHalDev[chn.voDev].mirror;
    if (chn.rotate % 2 == 1) // the device's height is the canvas's width
        return dsp::placeInPicture({down(x), across(y, 4), down(w), across(h, 8)}, mirror,
                                   chn.rotate, used.height, used.width);
    return dsp::placeInPicture({across(x, 4), down(y), across(w, 8), down(h)}, mirror, chn.rotate,
                               used.width, used.height);
}

/** A rectangle counts only while its picture is shown. */
i32 Disp_drvThermoCheckPrm(const DISP_DEV &dev, const DISP_CHN &chn, const DISP_THERMO_PRM &prm,
                           const Size &canvas, SAL_CROP &thermal, SAL_CROP &live)
{
    if (!prm.uiAddr) {
        LOG_ERROR("pic data is NULL.");
        return -1;
    }
    thermal = live = {};
    if (prm.showType != DISP_THERMO_SHOW_VISIBLE) {
        const SAL_CROP rect = {prm.thermoX, prm.thermoY, prm.thermoW, prm.thermoH};
        if (!fitsDevice(rect, dev, "thermo"))
            return -1;
        thermal = placeOnCanvas(rect, chn, canvas);
    }
    if (prm.showType != DISP_THERMO_SHOW_THERMAL) {
        const SAL_CROP rect = {prm.wlX, prm.wlY, prm.wlW, prm.wlH};
        if (!fitsDevice(rect, dev, "wl"))
            return -1;
        live = placeOnCanvas(rect, chn, canvas);
    }
    return 0;
}

// --- The thermal picture -------------------------------------------------------------------------

void paintGrey(const SAL_FRAME_BUF &frame)
{
    memset(frame.virAddr[0], grey, frame.height * frame.stride[0] * 3 / 2);
    HAL_memFlushCache(frame.virAddr[0], frame.bufLen);
}

/** The background under both pictures; nobody draws on it. */
i32 prepareCanvas(SAL_FRAME_BUF &frame, const Size &canvas)
{
    const u32 width = dsp::alignDown(canvas.width, 8);
    const u32 height = dsp::alignDown(canvas.height, 2);
    if (frame.pVideoFrame && frame.width == width && frame.height == height)
        return 0;
    if (dsp::resizeFrame(frame, width, height, "Ther") != 0)
        return -1;
    paintGrey(frame);
    return 0;
}

/** Room for the decoder, which needs more than the picture's NV12. */
i32 Disp_drvThermoMemReget(DISP_THERMO &thermo, const SAL_FRAME_BUF &file, const Size &size)
{
    if (!dsp::hasFrameOf(dsp::alignDown(size.width, 8), dsp::alignDown(size.height, 2))) {
        LOG_ERROR("thermo img size %d x %d is error !!!", size.width, size.height);
        return -1;
    }
    const u32 length = std::max<u64>(size.width * size.height * 3, dsp::jpegRoom(file));
    if (length == thermo.thermoDecLen)
        return 0;
    if (thermo.thermoDecBuf) {
        SAL_allocMemFree(thermo.thermoDecBuf);
        LOG_WARN("thermo img size changed and reget mem success !!!");
    }
    thermo.thermoDecBuf = static_cast<u8 *>(SAL_memAlloc(length, "thermo_dec"));
    thermo.thermoDecLen = thermo.thermoDecBuf ? length : 0;
    if (!thermo.thermoDecBuf) {
        LOG_ERROR("dec_buf is %p !!!", thermo.thermoDecBuf);
        return -1;
    }
    return 0;
}

/** Decodes the host's file. It is copied first: what the host does to it meanwhile can't harm. */
i32 decode(DISP_THERMO &thermo, const u8 *file, u32 length, Size &size)
{
    if (!thermo.thermoJpegBuf)
        thermo.thermoJpegBuf = static_cast<u8 *>(SAL_memAlloc(largestFile, "thermo_dwon"));
    if (!thermo.thermoJpegBuf) {
        LOG_ERROR("down_buf \t  %p !!!", thermo.thermoJpegBuf);
        return -1;
    }
    memcpy(thermo.thermoJpegBuf, file, length);
    SAL_FRAME_BUF coded = {};
    coded.virAddr[0] = thermo.thermoJpegBuf;
    coded.bufLen = length;
    u32 type = JDEC_PIC_RAW;
    if (Jdec_drvParse(&coded, &size.width, &size.height, &type) != 0 || type == JDEC_PIC_RAW) {
        LOG_ERROR("Jdec_drvParse failed !!!");
        return -1;
    }
    if (Disp_drvThermoMemReget(thermo, coded, size) != 0) {
        LOG_ERROR("Disp_drvThermoMemReget failed !!!");
        return -1;
    }
    coded.width = size.width;
    coded.height = size.height;
    SAL_FRAME_BUF decoded = {};
    decoded.virAddr[0] = thermo.thermoDecBuf;
    decoded.bufLen = decoded.bmpBufSize = thermo.thermoDecLen;
    decoded.align = 2;
    if (Jdec_drvDecOnePic(&coded, &decoded) != 0 || decoded.width > size.width ||
        decoded.height > size.height) {
        LOG_ERROR("Jdec_drvDecOnePic DEC err !!!");
        return -1;
    }
    size = {decoded.width, decoded.height};
    return 0;
}

/** Draws an outline of two pixels, as far as it lies in the plane. */
void Disp_drvDrawFace(u8 *plane, const NORM_RECT &rect, const Size &size, u8 value)
{
    auto toPixel = [](float place, u32 length) {
        return u32(std::clamp(place, 0.0F, 1.0F) * length);
    };
    const u32 left = toPixel(rect.x, size.width);
    const u32 right = toPixel(rect.x + rect.w, size.width);
    const u32 top = toPixel(rect.y, size.height);
    const u32 bottom = toPixel(rect.y + rect.h, size.height);
    for (u32 y = top; y < bottom; y++) {
        u8 *line = plane + y * size.width;
        if (y < top + 2 || y + 2 >= bottom) {
            std::fill(line + left, line + std::max(left, right), value);
            continue;
        }
        for (u32 x : {left, left + 1, right - 2, right - 1})
            if (x < size.width)
                line[x] = value;
    }
}

// --- Mirror --------------------------------------------------------------------------------------

// Both halves of a block, each the other way round.

uint8x16_t reverseHalves(const u8 *block)
{
    return vrev64q_u8(vld1q_u8(block));
}

uint8x16_t reverseHalves(const u16 *block)
{
    return vreinterpretq_u8_u16(vrev64q_u16(vld1q_u16(block)));
}

/**
 * Writes blocks of units (luma bytes or chroma pairs) from `end` on backwards. All are read before
 * the first is written, so that none waits for the one before.
 */
template <u32 blocks, typename Unit>
void reverseBlocks(const Unit *&end, Unit *&to, u32 &count)
{
    constexpr u32 length = sizeof(uint8x16_t) / sizeof(Unit);
    for (; count >= blocks * length; count -= blocks * length) {
        uint8x16_t halves[blocks];
        for (uint8x16_t &block : halves)
            block = reverseHalves(end -= length);
        for (const uint8x16_t &block : halves) {
            vst1_u8(reinterpret_cast<u8 *>(to), vget_high_u8(block));
            vst1_u8(reinterpret_cast<u8 *>(to + length / 2), vget_low_u8(block));
            to += length;
        }
    }
}

template <typename Unit>
void reverseLine(const Unit *end, Unit *to, u32 count)
{
    reverseBlocks<8>(end, to, count);
    reverseBlocks<1>(end, to, count);
    while (count-- > 0)
        *to++ = *--end;
}

// --- The view ------------------------------------------------------------------------------------

void chooseShown(VPE_MERGE_PRM &merge, u32 showType)
{
    constexpr u32 highest = 3;
    if (showType > highest) {
        LOG_ERROR("pstTherPrm->showType is err !!!");
        return;
    }
    merge.show[0].devEnable = showType != DISP_THERMO_SHOW_VISIBLE;
    merge.show[1].devEnable = showType != DISP_THERMO_SHOW_THERMAL;
}

/** Shows the next thermal picture. */
i32 setView(const DISP_DEV &dev, DISP_CHN &chn, const DISP_THERMO_PRM &prm)
{
    const bool isTurned = chn.rotate % 2 == 1;
    const Size canvas = isTurned ? Size{dev.height, dev.width} : Size{dev.width, dev.height};
    if (canvas.width == 0 || canvas.height == 0) {
        LOG_ERROR("videoOutputWidth | videoOutputHeight error !");
        return -1;
    }
    std::lock_guard guard(chn.mMrgMutexHdl);
    DISP_THERMO &thermo = chn.thermo;
    SAL_CROP thermal, live;
    if (Disp_drvThermoCheckPrm(dev, chn, prm, canvas, thermal, live) != 0) {
        LOG_ERROR("Disp_drvThermoCheckPrm error !!!");
        return -1;
    }
    Size size = {};
    if (decode(thermo, prm.uiAddr, prm.uiSize, size) != 0)
        return -1; // the last picture stays
    if (prepareCanvas(thermo.stThermoBgFrameBuf, canvas) != 0 ||
        dsp::resizeFrame(thermo.stThermoFrameBuf, dsp::alignDown(size.width, 8),
                         dsp::alignDown(size.height, 2), "thermo_threm", dsp::largeDdr()) != 0) {
        thermo.thermoEnable = 0; // the merge would show frames that are gone
        return -1;
    }
    if (prm.mark.w != 0 && prm.mark.h != 0)
        Disp_drvDrawFace(thermo.thermoDecBuf, prm.mark, size, 255);
    const auto lay = dsp::isMirrored(chn.voDev) ? dsp::mirrorPicture : dsp::fillFrame;
    lay(thermo.stThermoFrameBuf, thermo.thermoDecBuf, size.width, size.height);
    HAL_memFlushCache(thermo.stThermoFrameBuf.virAddr[0], thermo.stThermoFrameBuf.bufLen);

    thermo.showType = prm.showType;
    thermo.stThermoRect = thermal;
    thermo.stWlRect = live;
    thermo.liveWindow = live.width ? SAL_CROP{prm.wlX, prm.wlY, prm.wlW, prm.wlH} : SAL_CROP{};
    VPE_MERGE_PRM &merge = thermo.stVideoMergePrm;
    merge.background.inFrame = thermo.stThermoBgFrameBuf.pVideoFrame;
    chooseShown(merge, prm.showType);
    const SAL_CROP rects[] = {thermal, live};
    if (i32 result = vpe_halMergeProcInit(&merge, rects, canvas.width, canvas.height)) {
        LOG_ERROR("vpe_halMergeProcInit error !!!");
        thermo.thermoEnable = 0; // the live picture goes on alone
        return result;
    }
    thermo.thermoEnable = 1;
    return 0;
}

} // namespace

void dsp::mirrorPicture(const SAL_FRAME_BUF &frame, const u8 *nv12, u32 width, u32 height)
{
    const u32 columns = std::min(width, frame.width);
    const u32 lines = std::min(height, frame.height);
    for (u32 y = 0; y < lines; y++)
        reverseLine(nv12 + (y + 1) * width, frame.virAddr[0] + y * frame.stride[0], columns);
    const u8 *chroma = nv12 + width * height;
    for (u32 y = 0; y < lines / 2; y++)
        reverseLine(reinterpret_cast<const u16 *>(chroma + (y + 1) * width),
                    reinterpret_cast<u16 *>(frame.virAddr[1] + y * frame.stride[1]), columns / 2);
}

i32 Disp_drvSetThermoPrm(u32 voDev, const DISP_THERMO_PRM *prm)
{
    DISP_CHN *chn = Disp_drvGetDevChn(voDev, 0);
    if (!chn) {
        LOG_ERROR("Disp_drvSetThermoPrm: pDispChn is NULL !!!");
        return -1;
    }
    if (!prm) {
        LOG_ERROR("pDispThermoPrm is NULL ");
        return -1;
    }
    if (prm->uiSize > largestFile) {
        LOG_ERROR("the img is too large, img size:!!! ");
        return -1;
    }
    if (prm->enable)
        return setView(*Disp_drvGetDev(voDev), *chn, *prm);
    std::lock_guard guard(chn->mMrgMutexHdl);
    chn->thermo.thermoEnable = 0;
    chn->thermo.showType = DISP_THERMO_SHOW_VISIBLE;
    return 0;
}

i32 Disp_drvThermoGetWlRect(u32 voDev, SAL_CROP *rect)
{
    DISP_CHN *chn = Disp_drvGetDevChn(voDev, 0);
    if (!chn || !rect) {
        LOG_ERROR("Disp_drvThermoGetWlRect: pDispChn is NULL.");
        return -1;
    }
    std::lock_guard guard(chn->mMrgMutexHdl);
    *rect = chn->thermo.liveWindow;
    return chn->thermo.thermoEnable ? 0 : -1;
}
