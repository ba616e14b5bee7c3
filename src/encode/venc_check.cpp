// The table of picture sizes and the limits of each parameter.
#include "encode/venc_check.h"

#include <algorithm>
#include <iterator>

#include "capture/capt_geometry.h"
#include "pack/video_codec.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/init_para.h"

LOG_SOURCE("DSP_VENC", "venc_tsk");

namespace {

struct Resolution {
    u32 code;
    u32 width;
    u32 height;
};

constexpr Resolution resolutions[] = {
    {ENCODER_RES_352X288, 352, 288},   {ENCODER_RES_176X144, 176, 144},
    {ENCODER_RES_704X576, 704, 576},   {ENCODER_RES_96X80, 96, 80},
    {ENCODER_RES_160X120, 160, 120},   {ENCODER_RES_720X576, 720, 576},
    {ENCODER_RES_640X480, 640, 480},   {ENCODER_RES_1600X1200, 1600, 1200},
    {ENCODER_RES_800X600, 800, 600},   {ENCODER_RES_1280X720, 1280, 720},
    {ENCODER_RES_1280X960, 1280, 960}, {ENCODER_RES_1920X1080, 1920, 1080},
    {ENCODER_RES_720X1280, 720, 1280}, {ENCODER_RES_1080X1920, 1080, 1920},
    {ENCODER_RES_1080X720, 1080, 720}, {ENCODER_RES_360X640, 360, 640},
};

constexpr u32 uprightResolutions[] = {ENCODER_RES_1920X1080, ENCODER_RES_1280X720,
                                      ENCODER_RES_800X600, ENCODER_RES_640X480};
constexpr u32 turnedResolutions[] = {ENCODER_RES_1080X1920, ENCODER_RES_720X1280,
                                     ENCODER_RES_1280X720, ENCODER_RES_640X480};

bool isAllowed(u32 resolution, const VIDEO_MATRIX_INFO &source)
{
    const auto &allowed = dsp::isTurnedUpright(source) ? turnedResolutions : uprightResolutions;
    if (std::ranges::count(allowed, resolution))
        return true;
    if (resolution == ENCODER_RES_1600X1200 && dsp::hasUsbCamera()) {
        LOG_WARN("Dev7142 USB Encoded RESOLUTION is 0x%x", resolution);
        return true;
    }
    LOG_ERROR("Set Resolution error no support:0x%x , rotate %d!", resolution, source.rotation);
    return false;
}

/** The first camera's frame rate is fixed where its pictures also serve the face engine's. */
u32 frameRate(u32 wished, u32 cameraRate)
{
    bool isFree = !dsp::visibleUsesReferencePath() && wished >= 1 && wished <= cameraRate;
    return isFree ? wished : cameraRate;
}

u32 bitRate(u32 wished, u32 pixels)
{
    constexpr u32 smallest = 0x80000, largest = 0x800000;
    bool isLarge = pixels > 1280 * 720;
    if (wished == 0)
        return isLarge ? 0x400000 : 0x300000;
    if (wished > largest)
        return isLarge ? largest : 0x300000;
    return std::max(wished, smallest);
}

u32 videoType(u32 wished)
{
    switch (wished) {
    case 1:
        LOG_WARN("err videoType %d,need ENCODER_S264 ", wished);
        return VIDEO_ENC_TYPE_H264;
    case 6:
        LOG_WARN("err videoType %d,need ENCODER_S265 ", wished);
        return VIDEO_ENC_TYPE_H265;
    }
    if (wished <= 10)
        return wished;
    LOG_WARN("unknow videoType %d", wished);
    return VIDEO_ENC_TYPE_H264;
}

u32 qualityFor(u32 bps)
{
    return bps <= 0x100000 ? 20 : bps > 0x200000 ? 40 : 30;
}

} // namespace

void Venc_tskGetWHFormat(u32 code, u32 *width, u32 *height)
{
    const Resolution *row = std::ranges::find(resolutions, code, &Resolution::code);
    if (row == std::end(resolutions)) {
        LOG_ERROR("Not Support Res, %x !!!", code);
        row = std::ranges::find(resolutions, u32(ENCODER_RES_1080X1920), &Resolution::code);
    }
    *width = row->width;
    *height = row->height;
}

i32 Venc_tskCheckPrm(const ENCODER_PARAM *param, VENC_CHN_PRM *prm)
{
    if (!param) {
        LOG_ERROR("ENCODER_PARAM is NUll !!!");
        return -1;
    }
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    if (!isAllowed(param->resolution, source))
        return -1;

    *prm = {};
    Venc_tskGetWHFormat(param->resolution, &prm->width, &prm->height);
    prm->standard = SystemPrm_getSysVideoFormat() != 0;
    prm->fps = frameRate(param->fps, dsp::cameraFrameRate());
    prm->gop = param->gop ? param->gop : 2 * prm->fps;
    prm->bpsType = param->bpsType;
    prm->bps = bitRate(param->bps, prm->width * prm->height);
    LOG_WARN("venc bps set %d ", prm->bps);
    prm->videoType = videoType(param->videoType);
    if (!dsp::findVideoCodec(prm->videoType)) {
        LOG_ERROR("error videotype = %d", prm->videoType);
        return -1;
    }
    prm->quality = qualityFor(prm->bps);
    LOG_WARN("bps set %d, use quality %d ", prm->bps, prm->quality);
    prm->profile = param->profile;
    return 0;
}
