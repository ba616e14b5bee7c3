#include "display/sources/ptz_drv.h"

#include <algorithm>

#include "capture/capt_geometry.h"
#include "display/disp_picture.h"
#include "display/output/disp_merge.h"
#include "display/own_frame.h"
#include "face/dfr_drv.h"
#include "platform/align.h"
#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP_DISP", "ptz_drv");

namespace {

/** The window's next place along one side of the picture: in small steps, and not for little. */
u32 glide(u32 place, u32 centre, u32 length, u32 pictureLength)
{
    constexpr u32 step = 10, deadBand = 20;
    const u32 last = pictureLength - length;
    const u32 target = std::min(centre - std::min(centre, length / 2), last);
    if (place > target + deadBand)
        place -= step;
    else if (target > place + deadBand)
        place += step;
    return dsp::alignDown(std::min(place, last), 2);
}

/** Moves the window towards the face or, without one, back to where the channel looks. */
i32 PTZ_drvGetFaceInfo(DISP_CHN &chn, const NORM_RECT *face)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    SAL_CROP seen = {0, 0, source.width, source.height};
    if (face)
        seen = {u32(face->x * source.width), u32(face->y * source.height),
                u32(face->w * source.width), u32(face->h * source.height)};
    else if (chn.crop.enable && chn.crop.rect.width && chn.crop.rect.height)
        seen =
            dsp::turnWindow(chn.crop.rect, dsp::deliveredSize(source), dsp::turnsToUpright(source));

    SAL_CROP &window = chn.ptz.crop.rect;
    const u32 width = std::min(chn.stVoRegion.width, source.width);
    const u32 height = std::min(chn.stVoRegion.height, source.height);
    window = {glide(window.left, seen.left + seen.width / 2, width, source.width),
              glide(window.top, seen.top + seen.height / 2, height, source.height), width, height};
    chn.ptz.crop.enable = 1;
    return 0;
}

i32 showWindow(DISP_CHN &chn, const SAL_FRAME_BUF &whole)
{
    const SAL_CROP &window = chn.ptz.crop.rect;
    SAL_FRAME_BUF &frame = chn.ptz.frame;
    if (dsp::resizeFrame(frame, window.width, window.height, "Ptz") != 0) {
        LOG_WARN("Disp_halGetCropVideoBuf warning !");
        return -1;
    }
    if (Disp_halFaceCrop(&window, &whole, &frame) != 0) {
        LOG_ERROR("Disp_halFaceCrop warning !");
        return -1;
    }
    if (Disp_halSendFrame(chn.voDev, chn.uiChan, &frame) != 0) {
        LOG_ERROR("Disp_halSendFrame warning !");
        return -1;
    }
    return 0;
}

i32 PTZ_drvInBindProcess(DISP_CHN &chn)
{
    constexpr u32 pauseMs = 30;
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    // The channel crops before it turns.
    const auto [x, y, width, height] = dsp::turnWindow(
        chn.ptz.crop.rect, {source.width, source.height}, (4 - dsp::turnsToUpright(source)) % 4);
    const DUP_CROP_ATTR crop = {
        .mode = 1, .x = x, .y = y, .width = width, .height = height, .start = 1};
    const DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN_CROP, &crop};
    if (DUP_askChanSetParam(chn.camera.handle, &set) != 0) {
        LOG_ERROR("DUP_askChanSetParam error !");
        return -1;
    }
    SAL_msleep(pauseMs);
    return 0;
}

} // namespace

i32 PTZ_drvProcess(DISP_CHN *chn, const SAL_FRAME_BUF *whole)
{
    constexpr u32 turnsBack = 500; // then the window stays
    if (!chn) {
        LOG_ERROR("pDispChn error!");
        return -1;
    }
    if (!chn->camera.handle) {
        LOG_WARN(" WARN");
        return -1;
    }
    DFR_FACE_PRM faces = {};
    if (Dfr_askGetFacePrm(&faces) != 0) {
        LOG_ERROR("Dfr_drvGetDrawFacePrm error !");
        return -1;
    }
    u32 &lostCnt = chn->ptz.lostCnt;
    const bool hasFace = faces.faceNum == 1;
    const bool isMoving = hasFace || lostCnt < turnsBack;
    if (isMoving && PTZ_drvGetFaceInfo(*chn, hasFace ? &faces.rects[0] : nullptr) != 0) {
        LOG_ERROR("%s warning !", hasFace ? "PTZ_drvGetFaceInfo" : "Disp_drvGetFaceTrackInfo");
        return -1;
    }
    i32 shown = 0;
    if (whole)
        shown = showWindow(*chn, *whole);
    else if (isMoving)
        shown = PTZ_drvInBindProcess(*chn);
    if (shown != 0)
        LOG_WARN("face track fail, idx = %d, facecnt = %d !", lostCnt, faces.faceNum);
    lostCnt = hasFace ? 0 : lostCnt + 1;
    return shown;
}
