// A face takes the same road as the picture: turned, cropped, scaled, placed in the channel's
// window, turned by the output. What follows here is in the order of that road.
#include "display/output/disp_draw_drv.h"

#include <algorithm>

#include "capture/capt_geometry.h"
#include "display/output/disp_mask.h"
#include "face/dfr_drv.h"
#include "platform/log.h"
#include "soc/video_output.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP_DISP", "disp_draw_drv");

namespace {

constexpr u32 boxCount = SOC_MASK_COUNT;

struct Size {
    u32 width;
    u32 height;

    Size turned(u32 turns) const { return turns % 2 ? Size{height, width} : *this; }
};

/** What happens to the camera's picture on its way to the panel. */
struct Road {
    Size upright;          // the camera's picture
    DISP_CROP_WINDOW crop; // of it
    Size plane;            // the device's picture before the output turns it
    SAL_CROP window;       // in it
    SAL_CROP cover;        // another window there, over this one; 0 x 0: none
    u32 outRotation;
};

SAL_CROP scale(const SAL_CROP &rect, float x, float y)
{
    return {u32(rect.left * x), u32(rect.top * y), u32(rect.width * x), u32(rect.height * y)};
}

NORM_RECT normalise(const SAL_CROP &rect, const Size &plane)
{
    const float w = plane.width, h = plane.height;
    return {rect.left / w, rect.top / h, rect.width / w, rect.height / h};
}

/** Cuts off what lies outside of the window; false when nothing is left. */
bool Disp_drvCalCropTransPos(const SAL_CROP &window, SAL_CROP &rect)
{
    const u32 left = std::max(rect.left, window.left);
    const u32 top = std::max(rect.top, window.top);
    const u32 right = std::min(rect.left + rect.width, window.left + window.width);
    const u32 bottom = std::min(rect.top + rect.height, window.top + window.height);
    if (left >= right || top >= bottom)
        return false;
    rect = {left - window.left, top - window.top, right - left, bottom - top};
    return true;
}

bool Disp_drvCalScaleMoveTransPos(const Size &plane, SAL_CROP window, SAL_CROP &rect)
{
    if (window.width == 0 || window.height == 0)
        window = {0, 0, plane.width, plane.height};
    if (plane.width == 0 || plane.height == 0 || window.left + window.width > plane.width ||
        window.top + window.height > plane.height) {
        LOG_ERROR("Disp_drvCalScaleMoveTransPos error ");
        return false;
    }
    const float kx = float(window.width) / plane.width;
    const float ky = float(window.height) / plane.height;
    rect = {u32(window.left + rect.left * kx), u32(window.top + rect.top * ky),
            u32(rect.width * kx), u32(rect.height * ky)};
    return true;
}

/** The output turns the picture first and then lays the boxes over it. */
SAL_CROP Disp_drvCalVoRatateTransPos(u32 rotation, const Size &plane, const SAL_CROP &rect)
{
    return dsp::turnWindow(rect, {plane.width, plane.height}, rotation);
}

/**
 * The box of a face in the turned picture, and where the face is in the channel's own picture.
 * False when there is nothing to draw.
 */
bool Disp_drvCalVoFacePose(const Road &road, const NORM_RECT &face, SAL_CROP &box, NORM_RECT &roi)
{
    const Size &upright = road.upright;
    box = {u32(face.x * upright.width), u32(face.y * upright.height), u32(face.w * upright.width),
           u32(face.h * upright.height)};
    Size source = upright;
    if (road.crop.enable) {
        source = {road.crop.rect.width, road.crop.rect.height};
        if (!Disp_drvCalCropTransPos(road.crop.rect, box))
            return false;
    }
    const Size &plane = road.plane;
    box = scale(box, float(plane.width) / source.width, float(plane.height) / source.height);
    roi = normalise(box, plane);
    if (!Disp_drvCalScaleMoveTransPos(plane, road.window, box)) {
        LOG_ERROR("Disp_drvCalScaleMoveTransPos error !");
        return false;
    }

    const NORM_RECT shown = normalise(box, plane);
    if (g_stDispCommon.logFlag)
        LOG_INFO("pstFaceRoiPrm->x:%f,pstFaceRoiPrm->y:%f,pstFaceRoiPrm->w:%f,pstFaceRoiPrm->h:%f",
                 shown.x, shown.y, shown.w, shown.h);
    if (shown.x + shown.w >= 1 || shown.y + shown.h >= 1) {
        LOG_INFO("face in pos xywh(%f,%f,%f,%f)", face.x, face.y, face.w, face.h);
        LOG_INFO("face mask range out:%f,%f", shown.x + shown.w, shown.y + shown.h);
        return false;
    }
    box = Disp_drvCalVoRatateTransPos(road.outRotation, plane, box);
    for (u32 *value : {&box.left, &box.top, &box.width, &box.height})
        *value = (*value + 1) & ~1U;
    return true;
}

/** Boxes lie over all windows: one that would reach into a window on top is hidden. */
bool isCovered(const Road &road, const SAL_CROP &box)
{
    if (road.cover.width == 0)
        return false;
    const SAL_CROP cover = Disp_drvCalVoRatateTransPos(road.outRotation, road.plane, road.cover);
    return box.left < cover.left + cover.width && cover.left < box.left + box.width &&
           box.top < cover.top + cover.height && cover.top < box.top + box.height;
}

bool canTurn(const void *rect, u32 rotation)
{
    if (rect && rotation <= 3)
        return true;
    LOG_ERROR("%s", rect ? "err rotate!!!" : "pstFacePosPrm error!");
    return false;
}

// --- Boxes ---------------------------------------------------------------------------------------

/** Whether the device's masks serve this channel; free ones do from now on. */
bool takeMasks(DISP_DEV &dev, DISP_CHN &chn)
{
    DISP_CHN *owner = nullptr;
    return dev.faceChn.compare_exchange_strong(owner, &chn) || owner == &chn;
}

bool hideBox(const DISP_CHN &chn, i32 index)
{
    if (Disp_halStopFaceCorner(chn.voDev, index) == 0)
        return true;
    LOG_ERROR("Disp_halStopFaceCorner error");
    return false;
}

void drawBox(const DISP_CHN &chn, u32 index, const SAL_CROP &box, u32 source)
{
    constexpr u32 infrared = 1;
    const float gain = chn.fbeEnable ? chn.fbeGain : 1;
    const auto [x, y, w, h] = scale(box, gain, gain);
    const DISP_FACE_CORNER_PRM prm = {.dispW = 0,
                                      .dispH = 0,
                                      .x = x,
                                      .y = y,
                                      .w = w,
                                      .h = h,
                                      .thick = 2,
                                      .v_line_len = 16,
                                      .h_line_len = source == infrared ? 24U : 16U,
                                      .color = 0xFFFF00};
    if (Disp_halDrawFaceCorner(chn.voDev, index, &prm) != 0) {
        hideBox(chn, index);
        LOG_ERROR("Disp_halDrawFaceCorner error");
    }
}

/** False when the camera's geometry is unknown. */
bool findRoad(const DISP_CHN &chn, DISP_DEV &dev, u32 faceRotation, Road &road)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return false;
    const CAPT_RECT_SIZE delivered = dsp::deliveredSize(source);
    const u32 turns = dsp::bindsCapture() ? 0 : faceRotation;
    road = {.upright = Size{delivered.width, delivered.height}.turned(turns),
            .crop = chn.crop,
            .plane = Size{dev.width, dev.height}.turned(chn.rotate),
            .window = {},
            .cover = {},
            .outRotation = chn.rotate};
    {
        std::lock_guard guard(dev.szLayer.layerMutexHdl);
        road.window = chn.stVoRegion;
        road.cover = dsp::coverOf(dev.szLayer, chn);
    }
    if (chn.dispPtz && chn.ptz.crop.enable)
        road.crop = chn.ptz.crop; // in the upright picture
    else
        road.crop.rect = dsp::turnWindow(chn.crop.rect, delivered, turns);
    if (road.crop.rect.width == 0 || road.crop.rect.height == 0)
        road.crop.enable = 0;
    return true;
}

i32 Disp_drvDrawAIDfrContent(DISP_CHN &chn, const DFR_FACE_PRM &faces)
{
    DISP_DEV &dev = *Disp_drvGetDev(chn.voDev);
    const bool hasMasks = takeMasks(dev, chn);
    chn.faceNum = faces.faceNum;
    if (faces.faceNum == 0)
        return !hasMasks || hideBox(chn, -1) ? 0 : -1;

    Road road;
    if (!findRoad(chn, dev, faces.rotation, road)) {
        if (hasMasks)
            hideBox(chn, -1);
        return -1;
    }
    bool isThermalOnly = false;
    {
        std::lock_guard guard(chn.mMrgMutexHdl);
        if (chn.thermo.thermoEnable) {
            const SAL_CROP channel = road.window;
            road.window = chn.thermo.stWlRect; // on the canvas, which fills the channel's window
            Disp_drvCalScaleMoveTransPos(road.plane, channel, road.window);
            isThermalOnly = chn.thermo.showType == DISP_THERMO_SHOW_THERMAL;
        }
    }

    chn.stFbeRoi = {};
    for (u32 i = 0; i < boxCount; i++) {
        SAL_CROP box;
        NORM_RECT roi;
        const bool isShown = i < faces.faceNum && !isThermalOnly &&
                             Disp_drvCalVoFacePose(road, faces.rects[i], box, roi);
        if (isShown && roi.w > chn.stFbeRoi.w)
            chn.stFbeRoi = roi;
        if (!hasMasks)
            continue;
        if (isShown && !isCovered(road, box))
            drawBox(chn, i, box, faces.source);
        else if (!hideBox(chn, i) && i >= faces.faceNum)
            return -1;
    }
    return 0;
}

} // namespace

i32 dsp::hideFaces(DISP_CHN &chn)
{
    DISP_DEV &dev = *Disp_drvGetDev(chn.voDev);
    if (dev.faceChn != &chn)
        return 0;
    if (Disp_halStopFaceCorner(chn.voDev, -1) != 0)
        return -1;
    dev.faceChn = nullptr;
    return 0;
}

i32 Disp_drvDrawAIContent(DISP_CHN *chn)
{
    if (!chn) {
        LOG_ERROR("pDispChn error!");
        return -1;
    }
    if (!chn->enable)
        return 0;
    const DISP_IN_MODULE &source = chn->stInModule;
    if (source.alg != 1 || source.modId != SYSTEM_MOD_ID_DUP)
        return dsp::hideFaces(*chn);
    DFR_FACE_PRM faces = {};
    if (Dfr_askGetFacePrm(&faces) != 0) {
        LOG_ERROR("Dfr_drvGetDrawFacePrm error !");
        return -1;
    }
    return Disp_drvDrawAIDfrContent(*chn, faces);
}

i32 Disp_drvDrawCorner(u32 voDev, const void *prm)
{
    static std::atomic<u32> count;
    constexpr u32 box = 0;
    if (!prm) {
        LOG_ERROR("prm error !");
        return -1;
    }
    const DISP_FACE_CORNER_PRM corner = {.dispW = 1024,
                                         .dispH = 600,
                                         .x = 100,
                                         .y = 64 + 40 * count++,
                                         .w = 100,
                                         .h = 100,
                                         .thick = 4,
                                         .v_line_len = 20,
                                         .h_line_len = 20,
                                         .color = 0xFF0000};
    if (Disp_halDrawFaceCorner(voDev, box, &corner) != 0) {
        LOG_ERROR("Disp_halDrawFaceCorner err !!!");
        return -1;
    }
    return 0;
}

i32 Disp_drvCalPosAfterMirror(u32 width, SAL_CROP *rect)
{
    if (!rect) {
        LOG_ERROR("pstFacePosPrm error!");
        return -1;
    }
    rect->left = width - (rect->left + rect->width);
    return 0;
}

i32 Disp_drvCalPosAfterCrop(const SAL_CROP *window, SAL_CROP *rect)
{
    if (!window || !rect) {
        LOG_ERROR("%s", window ? "pstFacePosPrm error!" : "pstInCropInfo error");
        return -1;
    }
    const auto [x, y, w, h] = *window;
    if (rect->left < x || rect->top < y || rect->left + rect->width > x + w ||
        rect->top + rect->height > y + h)
        return -1;
    rect->left -= x;
    rect->top -= y;
    return 0;
}

i32 Disp_drvCalPosBeforeRotate(u32 width, u32 height, u32 rotation, SAL_CROP *rect)
{
    if (!canTurn(rect, rotation))
        return -1;
    *rect = dsp::turnWindow(*rect, {width, height}, (4 - rotation) % 4);
    return 0;
}

i32 Disp_drvCalPosAfterRotate(u32 rotation, NORM_RECT *rect)
{
    if (!canTurn(rect, rotation))
        return -1;
    const auto [x, y, w, h] = *rect;
    const float right = 1 - (x + w), bottom = 1 - (y + h);
    const NORM_RECT turned[] = {
        {x, y, w, h}, {bottom, x, h, w}, {right, bottom, w, h}, {y, right, h, w}};
    *rect = turned[rotation];
    return 0;
}
