// Cuts the camera's picture to what a stream shows.
#include "encode/sources/venc_crop.h"

#include <algorithm>
#include <iterator>

#include "capture/capt_geometry.h"
#include "encode/venc_drv.h"
#include "encode/venc_records.h"
#include "platform/align.h"
#include "platform/log.h"
#include "soc/processing.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

constexpr u32 cropOn = 1;
constexpr u32 smallestRegion = 4; // pixels

/** A landscape stream's cut out of the upright picture, which is scaled first. */
struct LandscapeCut {
    u32 width;
    u32 height;
    u32 scaledWidth;
    u32 scaledHeight;
    u32 x;
    u32 y;
};

constexpr LandscapeCut landscapeCuts[] = {
    {1280, 720, 1360, 2400, 36, 840},
    {640, 480, 1088, 1920, 220, 720},
};

/** In the picture as captured; it is turned afterwards. */
constexpr DUP_CROP_ATTR boundLandscapeCut = {cropOn, 672, 28, 576, 1024, 0};

bool needsBoundCut(const VENC_CHN &chn, const VENC_CHN_PRM &size, const VIDEO_MATRIX_INFO &source)
{
    return !dsp::bindsCapture() && dsp::isTurnedUpright(source) && size.width > size.height &&
           chn.DataRecvMode != VENC_MODE_INSERT_YUV;
}

/** The cut for a stream of this size, or nullptr. */
const LandscapeCut *findLandscapeCut(const VENC_CHN_PRM &size)
{
    auto row =
        std::find_if(std::begin(landscapeCuts), std::end(landscapeCuts), [&](const auto &each) {
            return each.width == size.width && each.height == size.height;
        });
    return row != std::end(landscapeCuts) ? row : nullptr;
}

/** A host's fraction in pixels; what is no fraction becomes larger than any picture. */
u32 toPixels(float fraction, u32 size)
{
    constexpr u32 outside = 0x10000;
    return fraction >= 0 && fraction <= 1 ? u32(fraction * float(size)) : outside;
}

} // namespace

i32 Venc_drvIsNeedCropFromSrc(VENC_CHN *chn)
{
    VIDEO_MATRIX_INFO source;
    CAPT_RECT_SIZE whole;
    if (!dsp::readSource(source) || Capt_drvGetMaxRectInfo(&whole) != 0)
        return -1;
    if (source.width * source.height != whole.width * whole.height) {
        chn->crop = {cropOn, (whole.width - source.width) / 2, (whole.height - source.height) / 2,
                     source.width, source.height};
        return 0;
    }
    chn->crop.enable = 0;
    LOG_WARN("Venc Region %d %d , Max Region %d %d", source.width, source.height, whole.height,
             whole.width);
    return -1;
}

i32 Venc_drvSetRegionFromSrc(VENC_CHN *chn, const VENC_ROI_RECT *roi)
{
    if (!chn || !roi) {
        LOG_ERROR("handle %p,pstRoiRect %p,err!!!", static_cast<void *>(chn),
                  static_cast<const void *>(roi));
        return -1;
    }
    VIDEO_MATRIX_INFO source;
    CAPT_RECT_SIZE whole;
    if (!dsp::readSource(source) || Capt_drvGetMaxRectInfo(&whole) != 0)
        return -1;
    if (roi->enable != cropOn) {
        if (i32 result = Venc_drvIsNeedCropFromSrc(chn))
            LOG_WARN("Venc_drvIsNeedCropFromSrc failed. ret: %d", result);
    } else {
        VENC_CROP crop = {cropOn, toPixels(roi->x, whole.width), toPixels(roi->y, whole.height),
                          toPixels(roi->width, whole.width), toPixels(roi->height, whole.height)};
        if (crop.width < smallestRegion || crop.x + crop.width > source.width) {
            LOG_ERROR("Video x %d w %d ,Max Width %d !!!", crop.x, crop.width, source.width);
            return -1;
        }
        if (crop.height < smallestRegion || crop.y + crop.height > source.height) {
            LOG_ERROR("Video y %d h %d ,Max Height %d !!!", crop.y, crop.height, source.height);
            return -1;
        }
        chn->crop = crop;
    }
    if (chn->IsTaskRun() && chn->DataRecvMode == VENC_MODE_ROUTE)
        return Venc_drvSetEncScalingAndCrop(&gstVencDrvCtrl.routes[chn->DevChan], chn);
    return 0;
}

i32 Venc_drvSetEncCrop(VENC_CHN *chn, const VENC_CHN_PRM *size, u32 applyFlag, u32 allowRotCrop)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    DUP_CHAN_HANDLE *handle = chn ? chn->dupHandles[chn->isInfrared] : nullptr;
    if (!dsp::areGiven({handle}))
        return -1;
    LOG_INFO("rotate %d,w %d, h %d", source.rotation, size->width, size->height);
    DUP_CROP_ATTR crop = {};
    if (allowRotCrop && needsBoundCut(*chn, *size, source))
        crop = boundLandscapeCut;
    crop.start = applyFlag;
    DUP_CMD_PRM command = {DUP_CMD_SET_OUTCHN_CROP, &crop};
    if (handle->SetBlitPrm(handle, &command) != 0) {
        LOG_ERROR("Set Prm Chan err !!!");
        return -1;
    }
    return 0;
}

i32 Venc_drvSetEncScalingAndCrop(VENC_ROUTE *route, VENC_CHN *chn)
{
    VIDEO_MATRIX_INFO source = {};
    if (i32 result = Capt_drvGetSrcPicInfo(&source)) {
        LOG_ERROR("Capt_drvGetSrcPicInfo error !ret: %d", result);
        return -1;
    }
    bool isTurned = dsp::isTurnedUpright(source);
    const VENC_CHN_PRM &size = chn->prm;
    LOG_WARN("rotate %d,w %d, h %d", source.rotation, size.width, size.height);

    SOC_PROCESSING_INPUT input = {};
    input.width = dsp::alignUp(isTurned ? source.captHeight : source.captWidth, 16);
    input.height = dsp::alignUp(isTurned ? source.captWidth : source.captHeight, 16);
    input.pixelFormat = SOC_FORMAT_NV12;
    input.ratio = SOC_EVERY_PICTURE;
    if (i32 result = hd_videoproc_set(route->proc.ctrlPath, SOC_PROCESSING_INPUT_PARAM, &input)) {
        LOG_ERROR("hd_videoproc_set vprocIn error !ret: %d", result);
        return -1;
    }

    // All is written each time: a cut that a former size needed must not stay.
    SOC_PROCESSING_OUTPUT output = {}; // 0 x 0: the encoder asks for its own size
    SOC_PROCESSING_CROP region = {}, cut = {};
    output.pixelFormat = SOC_FORMAT_NV12;
    output.ratio = SOC_EVERY_PICTURE;
    if (chn->crop.enable) {
        region = {cropOn, 0, 0, chn->crop.x, chn->crop.y, chn->crop.width, chn->crop.height};
    } else if (isTurned && size.width < size.height) {
        output.width = dsp::alignUp(size.width, 16);
        output.height = dsp::alignUp(size.height, 16);
    } else if (isTurned) {
        if (const LandscapeCut *row = findLandscapeCut(size)) {
            output.width = row->scaledWidth;
            output.height = row->scaledHeight;
            cut = {cropOn, 0, 0, row->x, row->y, row->width, row->height};
        }
    }
    u32 path = route->proc.outPaths[chn->SubChan];
    if (i32 result = hd_videoproc_set(path, SOC_PROCESSING_OUTPUT_PARAM, &output)) {
        LOG_ERROR("hd_videoproc_set vprocOut error !ret: %d", result);
        return -1;
    }
    i32 result = hd_videoproc_set(path, SOC_PROCESSING_PATH_CROP_PARAM, &region);
    if (result == 0)
        result = hd_videoproc_set(path, SOC_PROCESSING_OUTPUT_CROP_PARAM, &cut);
    if (result != 0) {
        LOG_ERROR("hd_videoproc_set vprocOut Crop error !ret: %d", result);
        return -1;
    }
    return 0;
}

bool dsp::findView(const VENC_CHN &chn, VENC_VIEW &view)
{
    VIDEO_MATRIX_INFO source;
    const VideoCodec *codec = findVideoCodec(chn.prm.videoType);
    if (!codec || !readSource(source))
        return false;
    const VENC_CHN_PRM &size = chn.prm;
    if (chn.DataRecvMode != VENC_MODE_ROUTE) {
        const auto [width, height] = deliveredSize(source);
        view = {width, height, {0, 0, 0, width, height}, 0};
        if (needsBoundCut(chn, size, source))
            view.part = {cropOn, boundLandscapeCut.x, boundLandscapeCut.y, boundLandscapeCut.width,
                         boundLandscapeCut.height};
        view.turn = encoderTurns(*codec, chn.DataRecvMode, source.rotation);
        return true;
    }
    view = {source.width, source.height, {0, 0, 0, source.width, source.height}, 0};
    const LandscapeCut *cut = isTurnedUpright(source) ? findLandscapeCut(size) : nullptr;
    if (chn.crop.enable)
        view.part = chn.crop;
    else if (cut) // it counts in the scaled picture
        view = {cut->scaledWidth,
                cut->scaledHeight,
                {cropOn, cut->x, cut->y, cut->width, cut->height},
                0};
    return true;
}

NORM_RECT dsp::findShownPart(const VENC_CHN &chn)
{
    VENC_VIEW view;
    if (!findView(chn, view))
        return {0, 0, 1, 1};
    const float width = view.width, height = view.height;
    NORM_RECT part = {view.part.x / width, view.part.y / height, view.part.width / width,
                      view.part.height / height};
    for (u32 i = 0; i < view.turn; i++) // the source lies on its side
        part = {1 - part.y - part.h, part.x, part.h, part.w};
    return part;
}
